import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

it("takes no choice any more once it keeps them", async () => {
    const page = await open("?demo=new");
    const goOn = page.getByRole("button", { name: "Continue" });
    await goOn.click();
    await page.getByRole("heading", { name: "Add what you will use" }).waitFor(); // the step before fades out, and its button with it
    await goOn.click();
    const presence = page.getByRole("switch", { name: "Show my friends what I am playing" });
    expect(await presence.isEnabled()).toBe(true);
    // In one go, for the library may follow at once.
    const rests = await presence.evaluate(async (control: HTMLInputElement) => {
        [...document.querySelectorAll("button")].find((button) => button.textContent?.includes("Start Pexlo"))!.click();
        await Promise.resolve();
        return control.disabled;
    });
    expect(rests).toBe(true);
});
