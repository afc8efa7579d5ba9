import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { animationsEnded, barriers, squeezed, useBrowser } from "../../../tests/page";

const open = useBrowser();

const bell = (page: Page) => page.getByRole("button", { name: /^Notifications/ });

async function openDna(page: Page) {
    await page.getByRole("button", { name: /^You: / }).click();
    await page.getByRole("menuitem", { name: "Your DNA" }).click();
    await page.getByRole("heading", { name: "Whose taste is like yours" }).waitFor();
}

const VIEWS: [name: string, address: string, show: (page: Page) => Promise<unknown>][] = [
    ["a person", "?open=@mika", (page) => page.getByRole("heading", { name: "Play together" }).waitFor()],
    ["a taste", "", openDna],
    [
        "the notifications",
        "",
        (page) =>
            bell(page)
                .click()
                .then(() => page.getByText("Cheaper now").waitFor()),
    ],
    [
        "the membership",
        "",
        (page) =>
            page
                .getByRole("button", { name: "Premium" })
                .click()
                .then(() => page.getByText("Get Pexlo MAX").waitFor()),
    ],
];

it.each(VIEWS)("%s shuts nobody out", async (_name, address, show) => {
    const page = await open(address);
    await show(page);
    await animationsEnded(page);
    expect(await barriers(page)).toEqual([]);
});

it("follows somebody and stops again", async () => {
    const page = await open("?open=@nightowl_77");
    const followers = page.getByRole("definition").nth(3);
    await page.getByRole("button", { name: "Follow", exact: true }).click();
    await page.getByRole("button", { name: "Following", exact: true }).waitFor();
    expect(await followers.textContent()).toBe("13");
    await page.getByRole("button", { name: "Following", exact: true }).press("Enter");
    await page.getByRole("button", { name: "Follow", exact: true }).waitFor();
    expect(await followers.textContent()).toBe("12");
});

it("puts the messages before everything that friends did, where there is room for one column", async () => {
    const page = await open();
    await page.getByRole("button", { name: "Friends" }).first().click();
    await page.getByRole("heading", { name: "Activity" }).waitFor();
    expect(await squeezed(page, { textSize: 130 })).toEqual([]);
    const headings = page.getByRole("heading", { level: 2 });
    const tops = await headings.evaluateAll((all) => all.map((one) => [one.getBoundingClientRect().top, one.textContent]));
    const order = tops.sort(([one], [other]) => Number(one) - Number(other)).map(([, text]) => text);
    expect(order).toEqual(["Messages", "Playing now", "Played lately", "Activity", "All friends"]);
});

it("shows the keyboard more of who played lately, and moves nothing under a pointer that presses", async () => {
    const page = await open("?demo=huge");
    await page.getByRole("button", { name: "Friends" }).first().click();
    const first = page.getByRole("region", { name: "Played lately" }).getByRole("button").first();
    const activity = page.getByRole("heading", { name: "Activity" });
    const below = async () => (await activity.boundingBox())!.y - (await first.boundingBox())!.y;
    await first.hover();
    const before = await below();
    await page.mouse.down();
    expect(await below()).toBe(before);
    await first.focus();
    expect(await below()).toBeGreaterThan(before);
});

it("reads a notification where it leads, by keyboard", async () => {
    const page = await open();
    await page.getByRole("button", { name: "Notifications, 3 unread" }).press("Enter");
    await page.getByRole("button", { name: /Cheaper now/ }).press("Enter");
    await page.getByRole("heading", { name: "Marrow Deep", level: 1 }).waitFor();
    await page.getByRole("button", { name: "Notifications, 2 unread" }).press("Enter");
    await page.getByRole("button", { name: "Mark all read" }).press("Enter");
    await page.keyboard.press("Escape");
    await page.getByRole("button", { name: "Notifications", exact: true }).waitFor();
});
