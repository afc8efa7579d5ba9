// The built page for browser tests: one display for a file, and one page for a test.

import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect } from "vitest";
import { startBrowser } from "../scripts/browser.mjs";

export { barriers, openBeside } from "../scripts/browser.mjs";

/**
 * Call it once a file; answers with a function that opens the page, and has one that turns the wheel on it. What the page
 * logs as an error, and what Vue warns of, fails the test: the page is built for development, or Vue would be silent.
 */
export function useBrowser() {
    let browser: Awaited<ReturnType<typeof startBrowser>>;
    const complaints: string[] = [];
    beforeAll(async () => {
        // A test run that is killed leaves its workers alone, and they would keep their displays.
        process.once("disconnect", () => process.kill(process.pid));
        browser = await startBrowser();
    });
    afterAll(async () => {
        await browser.close();
        expect(complaints).toEqual([]);
    });
    const open = async (address = "", size: [number, number] = [1280, 800]) => {
        const page = await browser.open(address, size);
        page.on("pageerror", (error) => complaints.push(`${address}: ${error.message}`));
        page.on("console", (message) => {
            if (message.type() === "error" || message.text().startsWith("[Vue warn]"))
                complaints.push(`${address}: ${message.text()}`);
        });
        return page;
    };
    return Object.assign(open, { turnWheel: (x: number, y: number, steps: number) => browser.turnWheel(x, y, steps) });
}

/** Texts that a small window with larger letters squeezes to a few letters a line, or cuts to as many. */
export async function squeezed(page: Page, { width = 900, height = 600, textSize = 120 } = {}) {
    await page.setViewportSize({ width, height });
    await page.evaluate((textSize) => {
        const prefs = JSON.parse(localStorage.getItem("pexlo.prefs") ?? "{}");
        localStorage.setItem("pexlo.prefs", JSON.stringify({ ...prefs, accessibility: { textSize } }));
        dispatchEvent(new StorageEvent("storage", { key: "pexlo.prefs" }));
    }, textSize);
    await page.waitForFunction(() => Number.parseFloat(document.documentElement.style.fontSize) > 110);
    return page.evaluate(async () => {
        await new Promise(requestAnimationFrame);
        const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
        const found: string[] = [];
        while (texts.nextNode()) {
            const text = texts.currentNode.textContent!.trim();
            const around = texts.currentNode.parentElement!;
            if (around.offsetWidth === 1) continue; // it is read aloud only
            const range = document.createRange();
            range.selectNodeContents(texts.currentNode);
            const lines = new Set([...range.getClientRects()].map(({ top }) => Math.round(top))).size;
            const letter = Number.parseFloat(getComputedStyle(around).fontSize) / 2;
            const cut = around.scrollWidth > around.clientWidth && getComputedStyle(around).textOverflow === "ellipsis";
            if ((lines > 2 && text.length / lines < 6) || (cut && lines > 0 && around.clientWidth < 6 * letter)) found.push(text);
        }
        return found;
    });
}

/** All but the endless ones: what is still fading in has too little contrast. */
export const animationsEnded = (page: Page) =>
    page.waitForFunction(() =>
        document
            .getAnimations()
            .every(({ playState, effect }) => playState !== "running" || effect?.getTiming().iterations === Infinity),
    );
