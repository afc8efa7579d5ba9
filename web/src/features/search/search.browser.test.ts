import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

it("opens the first result at Enter, and goes to it at Down", async () => {
    const page = await open();
    const field = page.getByRole("searchbox", { name: "Search games and places" });
    await field.fill("thornw");
    await field.press("Enter"); // before anything was found
    await page.getByRole("heading", { name: "Thornwake", level: 1 }).waitFor();

    await field.fill("sett");
    await field.press("ArrowDown");
    const focused = () => document.activeElement?.closest("main") && document.activeElement.textContent?.trim();
    await page.waitForFunction(focused);
    expect(await page.evaluate(focused)).toBe("Settings");

    await field.fill("zzzz");
    await field.press("Enter");
    await page.getByText("Nothing found").waitFor();
});
