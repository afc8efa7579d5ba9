// For the tests and measurements of the vault: a Pexlo that has one, and a browser to type into.

import { once } from "node:events";
import { createServer } from "node:http";
import { join } from "node:path";

import puppeteer from "puppeteer-core";

import { startSignedIn, until } from "./driver.mjs";

export const master = "correct horse ü";

export async function startWithVault(options) {
    const { pexlo, main } = await startSignedIn({ modules: ["vault"], ...options });
    return { pexlo, main, save: (entry) => main.invoke("vault_save", { entry }) };
}

/** Debian's Chromium as README.md has it started. Every site's pages are what `pageAt(host, path)` gives. */
export async function openBrowser(desk, pageAt) {
    const server = createServer((request, response) => {
        response.setHeader("content-type", "text/html; charset=utf-8");
        response.end(pageAt(request.headers.host, request.url.split("?")[0]));
    });
    await once(server.listen(0, "127.0.0.1"), "listening");
    const browser = await puppeteer.launch({
        executablePath: "/usr/bin/chromium",
        headless: false,
        defaultViewport: null,
        timeout: 120_000,
        userDataDir: join(desk.folder, "browser"),
        env: { ...desk.env, ACCESSIBILITY_ENABLED: "1" },
        args: [
            "--force-renderer-accessibility",
            "--no-sandbox",
            "--disable-gpu",
            "--no-proxy-server",
            "--window-position=0,0",
            "--window-size=900,700",
            `--host-resolver-rules=MAP *:80 127.0.0.1:${server.address().port}, MAP * ~NOTFOUND`,
        ],
    });
    const [page] = await browser.pages();
    return {
        pid: browser.process().pid,
        page,
        // As a person would: with a click into the page, so that it has the keyboard.
        async visit(address) {
            await page.goto(`http://${address}`);
            await until(async () => {
                await desk.run("xdotool", ["mousemove", "30", "600", "click", "1"]);
                return page.evaluate(() => document.hasFocus());
            }, "the page to have the keyboard");
        },
        async close() {
            await browser.close();
            server.closeAllConnections();
            server.close();
        },
    };
}
