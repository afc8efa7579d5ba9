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

it("asks how the servers should look before the library appears", async () => {
    const page = await open("?demo=new");
    for (const step of ["Here is what we found", "Add what you will use"]) {
        await page.getByRole("heading", { name: step }).waitFor();
        await page.getByRole("button", { name: "Continue" }).click();
    }
    await page.getByRole("button", { name: "Start Pexlo" }).click();
    const question = page.getByRole("dialog", { name: "How should your servers look?" });
    await question.waitFor();
    expect(await page.getByRole("heading", { name: "Library", level: 1 }).count()).toBe(0);
    await question.getByRole("button", { name: "Done" }).click();
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    expect(await page.getByRole("dialog").count()).toBe(0);
});
