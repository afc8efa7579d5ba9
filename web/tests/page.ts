// The built page for browser tests: one Chromium for a file, and the check that nobody is shut out.

import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect } from "vitest";
import { startBrowser } from "../scripts/browser.mjs";

const AXE = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");

/** Call it once a file; answers with a function that opens the page. What the page logs as an error fails the test. */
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
        page.on("console", (message) => message.type() === "error" && complaints.push(`${address}: ${message.text()}`));
        return page;
    };
}

/** What keeps people out who cannot see well or use no mouse. */
export async function barriers(page: Page) {
    await page.evaluate(AXE);
    return page.evaluate(async () => {
        const { axe } = globalThis as unknown as { axe: { run(options: object): Promise<{ violations: Violation[] }> } };
        interface Violation {
            id: string;
            impact: string;
            nodes: { html: string; failureSummary: string }[];
        }
        const { violations } = await axe.run({ resultTypes: ["violations"] });
        return violations
            .filter(({ impact }) => impact === "serious" || impact === "critical")
            .map(
                ({ id, nodes }) =>
                    `${id}: ${nodes
                        .slice(0, 4)
                        .map(({ html, failureSummary }) => `${html.slice(0, 160)} (${failureSummary.slice(0, 160)})`)
                        .join("\n   ")}`,
            );
    });
}
