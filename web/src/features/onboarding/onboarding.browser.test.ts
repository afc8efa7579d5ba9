import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

it("takes no choice any more once it keeps them", async () => {
    const page = await open("?demo=new");
    for (let step = 0; step < 2; step++) await page.getByRole("button", { name: "Continue" }).click();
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
