// The page alone, in the program's engine: how much comes first, how quickly a view opens, and whether a library of 5,000
// games scrolls smoothly.

import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { gzipSync } from "node:zlib";

const web = fileURLToPath(new URL("../../web", import.meta.url));
const dist = process.env.DIST ?? `${web}/dist`;
export const needs = ["bare_window"];

export async function measure() {
    if (!process.env.DIST)
        execFileSync("npm", ["run", "--silent", "build", "--", "--logLevel", "error"], { cwd: web, stdio: "inherit" });
    const { startBrowser } = await import("../../web/scripts/browser.mjs");
    const browser = await startBrowser();
    try {
        const page = await browser.open("?demo=huge", [1600, 1000]);
        await page.getByRole("list", { name: "Downloaded" }).getByRole("button").first().waitFor();
        const loaded = await page.evaluate(() =>
            performance.getEntriesByType("resource").map(({ name }) => new URL(name).pathname),
        );
        const scripts = loaded.filter((path) => path.endsWith(".js") && !path.includes("/demo-"));
        const compressed = scripts.reduce((sum, path) => sum + gzipSync(readFileSync(dist + path)).length, 0);
        await page.waitForTimeout(3000); // what comes while nobody waits for it

        const friends = await openings(page, /Friends/);
        const library = await openings(page, /Library/);
        const frames = await scroll(page);
        return [
            { name: "page: scripts of the first load, compressed", value: compressed / 1000, unit: "kB", limit: "300 kB" },
            { name: "page: opening the friends", value: friends, unit: "ms", limit: "100 ms" },
            { name: "page: opening a library of 5,000 games", value: library, unit: "ms", limit: "100 ms" },
            {
                name: "page: longest frame while it scrolls",
                value: frames.at(-1),
                unit: "ms",
                limit: "32 ms",
                note: `median ${frames[frames.length >> 1].toFixed(1)} ms`,
            },
        ];
    } finally {
        await browser.close();
    }
}

// From the press to the painted view, the best of three: the others measure what else the PC does.
async function openings(page, name) {
    const place = (name) => page.getByRole("navigation", { name: "Places" }).getByRole("button", { name });
    const times = [];
    for (let round = 0; round < 3; round++) {
        await place(/Settings/).click();
        await page.waitForTimeout(300);
        times.push(
            await place(name).evaluate(
                (button) =>
                    new Promise((resolve) => {
                        const start = performance.now();
                        button.click();
                        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - start)));
                    }),
            ),
        );
        await page.waitForTimeout(300);
    }
    return Math.min(...times);
}

function scroll(page) {
    return page.evaluate(async () => {
        const area = document.querySelector("main .page-area");
        const frames = [];
        let last = await new Promise(requestAnimationFrame);
        for (let frame = 0; frame < 300; frame++) {
            area.scrollBy(0, 40);
            const now = await new Promise(requestAnimationFrame);
            frames.push(now - last);
            last = now;
        }
        return frames.sort((a, b) => a - b);
    });
}
