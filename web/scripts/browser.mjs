// The built page in the program's own engine, and under the same rules as inside the program: its content policy, and a
// frozen Object.prototype. For the pictures and the browser tests.

import { createServer } from "node:http";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { extname, join, normalize } from "node:path";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";

import { openDesk, start } from "../../tests/driver.mjs";

const ENGINE = fileURLToPath(new URL("../../build/tests/bench/bare_window", import.meta.url));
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
const ENVIRONMENT = {
    TZ: "Europe/Berlin",
    LANG: "en_GB.UTF-8",
    LANGUAGE: "en_GB",
    QT_QUICK_BACKEND: "software", // the same picture, where no graphics card draws it, for a quarter less of the processor
};
const AXE = createRequire(import.meta.url).resolve("axe-core/axe.min.js");

/**
 * One page at a time, in a window on a display of its own.
 * @returns {Promise<{ open: (address?: string, size?: [number, number], options?: { prefs?: string }) => Promise<import("playwright-core").Page>, turnWheel: (x: number, y: number, steps: number) => Promise<unknown>, close: () => Promise<void> }>}
 */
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
    // An idle connection that closes while the engine takes it again fails a request, as one to another network.
    server.keepAliveTimeout = 0;
    await new Promise((resolve) => server.listen(0, "127.0.0.1", resolve));
    const desk = await openDesk();
    let engine;

    return {
        /**
         * Opens the page in place of the one before; "address" is what follows index.html, "prefs" the stored preferences as
         * JSON.
         */
        async open(address = "", [width, height] = [1280, 800], { prefs } = {}) {
            await engine?.kill();
            engine = await start({ desk, program: ENGINE, env: ENVIRONMENT });
            const browser = await chromium.connectOverCDP(`http://127.0.0.1:${engine.port}`, { noDefaults: true });
            const [context] = browser.contexts();
            context.setDefaultTimeout(60_000);
            await context.addInitScript("Object.freeze(Object.prototype)");
            if (prefs) await context.addInitScript((text) => localStorage.setItem("pexlo.prefs", text), prefs);
            const [page] = context.pages();
            await page.setViewportSize({ width, height });
            return show(page, `http://127.0.0.1:${server.address().port}/index.html${address}`);
        },
        /** Down, and without a rest: for the engine, each step of the page's own mouse is a turn by itself. */
        turnWheel(x, y, steps) {
            const place = ["search", "--onlyvisible", "--class", "bare_window", "mousemove", "--window", "%1", x, y];
            return desk.run("xdotool", [...place, "click", "--repeat", steps, "--delay", 5, "5"].map(String));
        },
        async close() {
            await engine?.kill();
            await desk.close();
            server.close();
        },
    };
}

/**
 * The same page in a second window of the same program.
 * @param {import("playwright-core").Page} page
 */
export async function openBeside(page) {
    const opened = page.context().waitForEvent("page");
    await page.evaluate(() => (document.title = "open"));
    return show(await opened, page.url());
}

// A window begins with a page of its own, which would take the place of one that comes too early.
async function show(page, address) {
    await page.waitForFunction(() => document.title);
    await page.goto(address);
    return page;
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
