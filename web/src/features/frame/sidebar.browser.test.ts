import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

async function reopenWith(page: Page, kept: Record<string, unknown>) {
    await page.evaluate((kept) => {
        for (const [key, value] of Object.entries(kept)) localStorage.setItem(key, JSON.stringify(value));
    }, kept);
    await page.reload();
}

it("keeps an open folder and its places within reach in a small window with large letters", async () => {
    const page = await open("", [900, 600]);
    const keys = ["friends", "module:clips", "module:notes", "module:vault"];
    await reopenWith(page, {
        "pexlo.prefs": { accessibility: { textSize: 130 } },
        "pexlo.sidebar.order": ["library", "folder:evening"],
        "pexlo.sidebar.folders": [{ id: "evening", name: "Evenings", color: "#2bff6e", keys }],
    });
    const places = page.getByRole("navigation", { name: "Places" });
    const all = places.getByRole("button", { name: "All" });
    await all.click();
    await page.getByRole("dialog").getByRole("button", { name: "Add-ons" }).last().click();
    for (const name of ["Clips", "Notes", "Password Vault"]) await page.getByRole("button", { name: `Add ${name}` }).click();
    const folder = places.getByRole("button", { name: "Evenings" });
    await folder.click();
    await places.getByRole("button", { name: "Vault" }).click();
    await places.locator("[aria-current=page]").getByText("Vault").waitFor();
    await all.click();
    await page.getByRole("dialog").waitFor();
    await page.keyboard.press("Escape");
    await folder.click();
    await places.getByRole("button", { name: "Library" }).waitFor();
});

it("goes to a place that is pressed for long, too", async () => {
    const page = await open();
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name: "Friends" }).click({ delay: 500 });
    await page.getByRole("heading", { name: "Friends", level: 1 }).waitFor();
});

it("marks what is chosen in all places with a light colour on a light page", async () => {
    const page = await open();
    const custom = { frame: "#e8ece9", page: "#ffffff", panel: "#f2f5f3", accent: "#1b9e44", text: "#101412" };
    await reopenWith(page, { "pexlo.prefs": { appearance: { app: { theme: "custom", custom } } } });
    await page.getByRole("heading", { name: "Library", level: 1 }).waitFor();
    await page.keyboard.press("Control+.");
    const marks = page.getByRole("dialog").locator(".on .tile, [aria-pressed=true]");
    await marks.first().waitFor();
    const darkest = await marks.evaluateAll((marks) =>
        Math.min(...marks.flatMap((mark) => getComputedStyle(mark).backgroundColor.match(/\d+/g)!.slice(0, 3).map(Number))),
    );
    expect(darkest).toBeGreaterThan(128);
});
