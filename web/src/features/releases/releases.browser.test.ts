import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

it("tells once after an update what is new, and nothing on the first run", async () => {
    const page = await open();
    const dialog = page.getByRole("dialog", { name: "0.36.2" });
    const atHome = () => page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await atHome();
    expect(await page.evaluate(() => localStorage.getItem("pexlo.whatsnew.seen"))).toBe("0.36.2");
    expect(await dialog.count()).toBe(0);

    await page.evaluate(() => localStorage.setItem("pexlo.whatsnew.seen", "0.35.0"));
    await page.reload();
    await dialog.getByText("Updated · 10 Nov 2026").waitFor();
    await page.keyboard.press("Escape");
    await dialog.waitFor({ state: "detached" });

    await page.reload();
    await atHome();
    expect(await dialog.count()).toBe(0);
});
