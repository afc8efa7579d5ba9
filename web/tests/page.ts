// The built page for browser tests: one Chromium for a file.

import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect } from "vitest";
import { startBrowser } from "../scripts/browser.mjs";

export { barriers } from "../scripts/browser.mjs";

/**
 * Call it once a file; answers with a function that opens the page. What the page logs as an error, and what Vue warns of,
 * fails the test: the page is built for development, or Vue would be silent.
 */
export function useBrowser() {
    let browser: Awaited<ReturnType<typeof startBrowser>>;
    const complaints: string[] = [];
    beforeAll(async () => {
        browser = await startBrowser();
    });
    afterAll(async () => {
        await browser.close();
        expect(complaints).toEqual([]);
    });
    return async (address = "", size: [number, number] = [1280, 800]) => {
        const page = await browser.open(address, size);
        page.on("pageerror", (error) => complaints.push(`${address}: ${error.message}`));
        page.on("console", (message) => {
            if (message.type() === "error" || message.text().startsWith("[Vue warn]"))
                complaints.push(`${address}: ${message.text()}`);
        });
        return page;
    };
}

/** All but the endless ones: what is still fading in has too little contrast. */
export const animationsEnded = (page: Page) =>
    page.waitForFunction(() =>
        document
            .getAnimations()
            .every(({ playState, effect }) => playState !== "running" || effect?.getTiming().iterations === Infinity),
    );
