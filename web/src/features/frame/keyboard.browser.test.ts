import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

async function openGame(page: Page, title: string) {
    await page.getByRole("textbox", { name: "Find in the library" }).fill(title);
    await page.getByRole("list").getByRole("button", { name: title }).first().press("Enter");
    await page.getByRole("heading", { name: title, level: 1 }).waitFor();
}

it("types into the list of all places as soon as it is open, and leaves it with Enter", async () => {
    const page = await open();
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await page.keyboard.press("Control+.");
    await page.keyboard.type("friends\n");
    await page.getByRole("heading", { name: "Friends", level: 1 }).waitFor();
    expect(await page.getByRole("dialog").count()).toBe(0);
});

it("gives the whole window to a view, and takes it back", async () => {
    const page = await open();
    const view = page.getByRole("main");
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    const before = (await view.boundingBox())!;
    await page.keyboard.down("Control");
    await page.keyboard.down("\\");
    await page.keyboard.down("\\"); // it repeats while it is held
    await page.keyboard.up("\\");
    await page.keyboard.up("Control");
    await page.getByRole("navigation", { name: "Places" }).waitFor({ state: "hidden" });
    expect(await view.boundingBox()).toMatchObject({ x: 0, width: 1280 });
    await page.getByRole("button", { name: "Show the whole program again" }).click();
    await page.getByRole("navigation", { name: "Places" }).waitFor();
    expect(await view.boundingBox()).toEqual(before);
});

it("leaves the whole window to no view while somebody searches", async () => {
    const page = await open();
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await page.keyboard.press("Control+\\");
    await page.getByRole("navigation", { name: "Places" }).waitFor({ state: "hidden" });
    await page.keyboard.press("Control+k");
    await page.locator("input:focus").waitFor();
    expect(await page.locator("input:focus").getAttribute("placeholder")).toBe("Search games and places");
});

it("searches for nothing once the field is empty", async () => {
    const page = await open();
    const field = page.getByRole("searchbox", { name: "Search games and places" });
    await field.fill("or");
    await page.getByRole("heading", { name: "All games" }).waitFor();
    await field.fill("");
    await page.getByText("Find a game").waitFor();
});

it("finds its place again on the way back", async () => {
    const page = await open();
    await openGame(page, "Thornwake");
    await page.keyboard.press("Alt+ArrowLeft");
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await page.keyboard.press("Enter");
    await page.getByRole("heading", { name: "Thornwake", level: 1 }).waitFor();
});

it("steps through screenshots, also after a click on one", async () => {
    const page = await open();
    await openGame(page, "Thornwake");
    await page.getByRole("button", { name: "Screenshot 1" }).click();
    await page.getByRole("img", { name: "Screenshot 1" }).click();
    await page.keyboard.press("ArrowRight");
    await page.getByRole("img", { name: "Screenshot 2" }).waitFor();
});

it("leaves no popover behind in the next view", async () => {
    const page = await open();
    await openGame(page, "Thornwake");
    await page.keyboard.press("Alt+ArrowLeft");
    await page.getByRole("button", { name: "Sort and filter" }).click();
    await page.getByRole("dialog").waitFor();
    await page.keyboard.press("Alt+ArrowRight");
    await page.getByRole("heading", { name: "Thornwake", level: 1 }).waitFor();
    expect(await page.getByRole("dialog").count()).toBe(0);
});

it("closes a panel that Tab leaves, on either side, and goes on beside its button", async () => {
    const page = await open();
    const button = page.getByRole("button", { name: "Sort and filter" });
    for (const key of ["Tab", "Shift+Tab"]) {
        await button.press("Enter");
        const panel = page.getByRole("dialog");
        await panel
            .locator(":focus")
            .or(panel.and(page.locator(":focus")))
            .waitFor();
        for (let i = 0; i < 40 && (await panel.count()); i++) await page.keyboard.press(key);
        expect(await panel.count()).toBe(0);
        expect(await button.and(page.locator(":focus")).count()).toBe(1);
    }
});

it("goes on among the games when one was removed", async () => {
    const page = await open();
    const games = page.getByRole("list", { name: "Downloaded" });
    await games.getByRole("button").first().click({ button: "right" });
    await page.getByRole("menuitem", { name: "Remove from the library" }).press("Enter");
    await page.getByRole("button", { name: "Remove", exact: true }).press("Enter");
    await page.getByRole("dialog").waitFor({ state: "detached" });
    await page.keyboard.press("Tab");
    expect(await games.locator(":focus").count()).toBe(1);
});
