import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { animationsEnded, useBrowser } from "../../../tests/page";

const open = useBrowser();
const downloaded = (page: Page) => page.getByRole("list", { name: "Downloaded" });

it("finds, opens, plays, rates and stops a game by keyboard alone", async () => {
    const page = await open();
    await page.getByRole("textbox", { name: "Find in the library" }).fill("saltglass");
    const tile = downloaded(page).getByRole("button", { name: /^Saltglass Harbor/ });
    await tile.focus();
    await page.keyboard.press("Enter");
    const play = page.getByRole("button", { name: "Play now" });
    await play.focus();
    await page.keyboard.press("Enter");
    await page.getByText("Playing now").waitFor();

    const stars = page.getByRole("slider", { name: "Your rating" });
    await stars.focus();
    for (const key of ["End", "ArrowLeft", "Enter"]) await page.keyboard.press(key);
    await page.getByText("Rated", { exact: true }).waitFor();
    expect(await stars.getAttribute("aria-valuetext")).toBe("4.5 stars");

    await page.getByRole("button", { name: "Stop" }).focus();
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Close the game" }).focus();
    await page.keyboard.press("Enter");
    await play.waitFor();
});

it("draws only what is seen of 5,000 games, and the arrow keys reach the others", async () => {
    const page = await open("?demo=huge");
    await downloaded(page).getByRole("button").first().focus();
    expect(await page.locator("[data-cell]").count()).toBeLessThan(80);
    for (let row = 0; row < 8; row++) await page.keyboard.press("ArrowDown");
    const focused = page.locator("[data-cell]:focus-within");
    const columns = Number(await focused.getAttribute("data-cell")) / 8;
    expect(columns).toBeGreaterThan(2);
    expect(Number.isInteger(columns)).toBe(true);
    const { y, height } = (await focused.boundingBox())!;
    expect(y >= 0 && y + height <= 800).toBe(true);

    await page.keyboard.press("End");
    await page
        .getByRole("button", { name: /^Show more · [\d,.]+ left/ })
        .first()
        .press("Enter");
    await page.keyboard.press("Shift+Tab");
    expect(Number(await focused.getAttribute("data-cell"))).toBe(119);
    await page.keyboard.press("ArrowRight");
    expect(Number(await focused.getAttribute("data-cell"))).toBe(120);
});

it.each(["Library", "Friends"])("%s has the last one of its list for whoever turns the wheel to the end", async (name) => {
    const page = await open("?demo=huge");
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name }).click();
    await page.getByRole("heading", { name, level: 1 }).hover();
    const last = page.getByRole("main").locator("[data-cell]").last();
    await last.waitFor();
    await page.mouse.wheel(0, 1_000_000);
    await expect
        .poll(() => last.evaluate((cell) => [cell.ariaPosInSet, cell.getBoundingClientRect().bottom < innerHeight]), {
            timeout: 20_000,
        })
        .toEqual([await last.getAttribute("aria-setsize"), true]);
});

it.each(["Library", "Friends"])("%s scrolls to its end while the wheel turns over one of its cells", async (name) => {
    const page = await open("?demo=huge", [1180, 700]); // no more than the window has, so that the pointer reaches it all
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name }).click();
    const cells = page.getByRole("main").locator("[data-cell]");
    const lower = page.getByRole("main").locator(".row + .row [data-cell]").first(); // the first row stays, for the keyboard
    await lower.hover();
    const { x, y } = (await lower.boundingBox())!;
    await open.turnWheel(x + 20, y + 20, 400);
    await expect
        .poll(() => cells.last().evaluate((cell) => cell.getBoundingClientRect().bottom < innerHeight), { timeout: 20_000 })
        .toBe(true);
});

it("keeps a panel beside its button while the page scrolls, for as long as that is seen", async () => {
    const page = await open("?demo=huge");
    const button = page.getByRole("button", { name: "Sort and filter" });
    const panel = page.locator(".popover");
    const apart = async () => (await panel.boundingBox())!.y - (await button.boundingBox())!.y;
    await button.click();
    await animationsEnded(page);
    const [before, { y }] = [await apart(), (await button.boundingBox())!];
    await page.getByRole("heading", { name: "Library", level: 1 }).hover();
    await page.mouse.wheel(0, 20);
    await expect.poll(async () => (await button.boundingBox())!.y).toBeLessThan(y);
    await expect.poll(apart).toBe(before);
    await page.mouse.wheel(0, 600);
    await panel.waitFor({ state: "detached" });
});

it("fills a list that comes into sight because something above it closed", async () => {
    const page = await open("?demo=huge");
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name: "Friends" }).click();
    const chats = page.getByRole("region", { name: "Messages" });
    const friends = page.getByRole("list", { name: "All friends" }).locator("[data-cell]");
    await chats.getByRole("button", { name: /^Show all/ }).dispatchEvent("click");
    await page.getByRole("heading", { name: "Friends", level: 1 }).hover();
    await page.mouse.wheel(0, 50);
    await friends.nth(5).waitFor({ state: "detached" });
    await chats.getByRole("button", { name: "Show less" }).dispatchEvent("click");
    await expect
        .poll(() => friends.last().evaluate((cell) => cell.getBoundingClientRect().bottom), { timeout: 20_000 })
        .toBeGreaterThan(800);
});

it("cuts a long title after two lines", async () => {
    const page = await open("?demo=huge");
    const title = page.getByRole("region", { name: "Played last" }).getByRole("heading");
    const lines = await title.evaluate(
        (title) => title.getBoundingClientRect().height / Number.parseFloat(getComputedStyle(title).fontSize),
    );
    expect(lines).toBeGreaterThan(2);
    expect(lines).toBeLessThan(3);
});

it("keeps the choice of what shows for next time", async () => {
    const page = await open();
    await page.getByRole("button", { name: "Sort and filter" }).click();
    await page.getByRole("radio", { name: "Steam" }).check();
    await page.getByRole("radio", { name: "A to Z" }).check();
    await page.keyboard.press("Escape");
    const first = downloaded(page).getByRole("listitem").first();
    expect(await first.textContent()).toContain("Clockwork Orchard");
    await page.reload();
    expect(await first.textContent()).toContain("Clockwork Orchard");
    await page.getByRole("button", { name: "Steam: take off" }).click();
    expect(await first.textContent()).toContain("Bright Little Robots");
});
