// The built page in Chromium, under the same rules as inside the program: its content policy, and a frozen
// Object.prototype. For the pictures and the browser tests.

import { execFileSync } from "node:child_process";
import { createServer } from "node:http";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { extname, join, normalize } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

const DIST = process.env.DIST ?? fileURLToPath(new URL("../dist", import.meta.url));
const MODULES = fileURLToPath(new URL("../../service/modules", import.meta.url));
const POLICY = [
    "default-src 'self'",
    "connect-src 'self' ipc: http://ipc.localhost",
    "font-src 'self'",
    "img-src 'self' data: https:",
    "media-src 'self'",
    "object-src 'none'",
    "frame-src 'none'",
    "base-uri 'none'",
    "form-action 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    "style-src 'self' 'unsafe-inline'",
].join("; ");
const TYPES = {
    ".css": "text/css",
    ".html": "text/html; charset=utf-8",
    ".js": "text/javascript",
    ".json": "application/json",
    ".png": "image/png",
    ".svg": "image/svg+xml",
    ".wasm": "application/wasm",
    ".woff2": "font/woff2",
};
const AXE = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

/** @returns {Promise<{ open: (address?: string, size?: [number, number], options?: { prefs?: string }) => Promise<import("playwright-core").Page>, close: () => Promise<void> }>} */
export async function startBrowser() {
    const server = createServer(async (request, response) => {
        const path = new URL(request.url, "http://page").pathname;
        try {
            const [, ofModule] = path.match(/^\/__modules__(\/.+)/) ?? [];
            const file = await readFile(
                join(ofModule ? MODULES : DIST, normalize(ofModule ?? (path === "/" ? "/index.html" : path))),
            );
            response.writeHead(200, {
                "Content-Type": TYPES[extname(path)] ?? TYPES[".html"],
                "Content-Security-Policy": POLICY,
            });
            response.end(file);
        } catch {
            response.writeHead(404).end();
        }
    });
    await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
    const browser = await chromium.launch({
        executablePath: execFileSync("which", ["chromium"], { encoding: "utf8" }).trim(),
        ignoreDefaultArgs: ["--hide-scrollbars"], // the program's windows have them
        args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
    });

    return {
        /** Opens the page; "address" is what follows index.html, "prefs" the stored preferences as JSON. */
        async open(address = "", [width, height] = [1280, 800], { prefs } = {}) {
            const context = await browser.newContext({
                viewport: { width, height },
                locale: "en-GB",
                timezoneId: "Europe/Berlin",
            });
            await context.addInitScript("Object.freeze(Object.prototype)");
            if (prefs) await context.addInitScript((text) => localStorage.setItem("pexlo.prefs", text), prefs);
            const page = await context.newPage();
            page.setDefaultTimeout(60_000);
            await page.goto(`http://127.0.0.1:${server.address().port}/index.html${address}`);
            return page;
        },
        async close() {
            await browser.close();
            server.close();
        },
    };
}

/**
 * What keeps people out who cannot see well or use no mouse: a line for each kind of barrier, none when all is well.
 * @param {import("playwright-core").Page} page
 * @returns {Promise<string[]>}
 */
export async function barriers(page) {
    await page.evaluate(await readFile(AXE, "utf8"));
    return page.evaluate(async () => {
        const { violations } = await globalThis.axe.run({ resultTypes: ["violations"] });
        return violations
            .filter(({ impact }) => impact === "serious" || impact === "critical")
            .map(({ id, nodes }) => {
                const places = nodes
                    .slice(0, 4)
                    .map(({ html, failureSummary }) => `${html.slice(0, 160)} (${failureSummary.slice(0, 160)})`);
                return `${id}: ${places.join("\n   ")}`;
            });
    });
}
