import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { animationsEnded, barriers, squeezed, useBrowser } from "../../../tests/page";

const open = useBrowser();

const places = (page: Page) => page.getByRole("navigation", { name: "Places" });

const VIEWS: [name: string, address: string, show: (page: Page) => Promise<unknown>][] = [
    ["the library", "", (page) => page.getByRole("heading", { name: "Downloaded" }).waitFor()],
    ["the library's filter", "", (page) => page.getByRole("button", { name: "Sort and filter" }).click()],
    ["an empty library", "?demo=empty", (page) => page.getByText("Nothing here").waitFor()],
    [
        "a game",
        "",
        async (page) => {
            await page.getByRole("region", { name: "Played last" }).getByRole("heading").getByRole("button").click();
            await page.getByRole("heading", { name: "Game DNA" }).waitFor();
        },
    ],
    [
        "friends",
        "",
        (page) =>
            places(page)
                .getByRole("button", { name: /Friends/ })
                .click(),
    ],
    [
        "a search",
        "",
        async (page) => {
            await page.getByRole("searchbox", { name: "Search games and places" }).fill("or");
            await page.getByRole("heading", { name: "All games" }).waitFor();
        },
    ],
    ["all places", "", (page) => page.keyboard.press("Control+.")],
    ["the rating prompt", "?window=rate", (page) => page.getByRole("slider").waitFor()],
    ["a friend's toast", "?window=toast", (page) => page.getByText("started playing").waitFor()],
    ["a message's toast", "?window=message-toast", (page) => page.getByText("Press to reply").waitFor()],
    ["a call's toast", "?window=call-toast", (page) => page.getByRole("button", { name: "Answer" }).waitFor()],
    ["a game's question", "?window=sdk-consent", (page) => page.getByRole("button", { name: "Allow" }).waitFor()],
    ["a locked vault beside a sign-in", "?window=vault-fill&locked=1", (page) => page.getByLabel("Master password").waitFor()],
];

it.each(VIEWS)("%s shuts nobody out, and finds room for larger text", async (_name, address, show) => {
    const page = await open(address);
    await page.locator("#app main, #app .toast").first().waitFor();
    await show(page);
    await animationsEnded(page);
    expect(await barriers(page)).toEqual([]);
    if (!address.includes("window=")) expect(await squeezed(page)).toEqual([]); // those keep their size
});

it("is a place of its own for the keyboard: arrange the sidebar, go back and forth", async () => {
    const page = await open();
    const friends = places(page).getByRole("button", { name: /Friends/ });
    await friends.focus();
    await page.keyboard.press("Shift+F10");
    await page.getByRole("menuitem", { name: "Move up" }).press("Enter");
    expect(await places(page).getByRole("button").first().textContent()).toContain("Friends");

    await friends.press("Enter");
    await page.getByRole("heading", { name: "Playing now" }).waitFor();
    await page.keyboard.press("Alt+ArrowLeft");
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await page.reload();
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    expect(await places(page).getByRole("button").first().textContent()).toContain("Friends");
});

it("goes back from as many games as Back is pressed, also quickly", async () => {
    const page = await open();
    const openGame = (title: string) => (globalThis as any).__pexlo?.openGame(title, title) !== null; // as an add-on does
    await page.waitForFunction(() => "__pexlo" in globalThis);
    for (const title of ["One", "Two"]) {
        await page.evaluate(openGame, title);
        await page.getByRole("heading", { name: title, level: 1 }).waitFor();
    }
    await page.locator("main").getByRole("button", { name: "Library" }).dblclick();
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor({ timeout: 5000 });
});

it("makes a folder of two places by dragging one on the other", async () => {
    const page = await open();
    const [library, friends] = [
        places(page).getByRole("button", { name: "Library" }),
        places(page).getByRole("button", { name: /Friends/ }),
    ];
    await library.waitFor();
    const [from, to] = [(await library.boundingBox())!, (await friends.boundingBox())!];
    await page.mouse.move(from.x + 30, from.y + 30);
    await page.mouse.down();
    await places(page).locator(".lifted").waitFor();
    await page.mouse.move(to.x + 30, to.y + to.height / 2, { steps: 4 });
    await places(page).locator(".armed").waitFor();
    await page.mouse.up();
    await page.getByRole("textbox", { name: "Name" }).fill("Evenings");
    await page.keyboard.press("Enter");
    await places(page).getByRole("button", { name: "Evenings" }).click();
    await places(page).getByRole("button", { name: "Library" }).waitFor();
});
