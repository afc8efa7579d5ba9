// Drives the real program from outside, as its user and its page would:
//
//     import { start } from "./driver.mjs";
//     const pexlo = await start({ desk, pc, data, service, ca, args, env }); // every one optional
//     const main = await pexlo.window("main");         // waits for the window with that label
//     await main.invoke("app_state");                  // resolves with the answer, rejects with the text
//     const changed = main.next("library:changed");    // the next such event's payload; listens at once
//     await main.evaluate("document.title");  await main.click("text=Play");  await main.picture("library.png");
//     await pexlo.signIn("mira");                      // with the code that the window shows; waits for the account
//     await pexlo.notesStay(30);                       // seconds, the longest: for a note that is to be looked at
//     await pexlo.windows();                           // the labels of all windows
//     await pexlo.again("--quit");                     // a second start with these arguments
//     await pexlo.stop();  await pexlo.kill();         // a clean end; kill -9
//
// The program gets a home, a plain desk (desk.mjs; with the display that is there, if any) and a data folder of its own.
// `data` keeps the home between two starts; without it everything is gone afterwards.
//
// Most tests begin where the first steps end:
//
//     const { pexlo, main } = await startSignedIn({ service, as: "mira", modules: ["vault"], pc: laySamplePc(folder) });

import { execFileSync, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";

import puppeteer from "puppeteer-core";

import { trustSettings } from "../service/downloads/keys.mjs";
import { homeIn, openDesk } from "./desk.mjs";
import { patience, until, within } from "./waiting.mjs";

export { openDesk, until };

const portWasTaken = "Cannot start http server for devtools"; // in the engine's words
const built = process.env.PEXLO_PROGRAM ?? fileURLToPath(new URL("../build/pexlo", import.meta.url));

/** Takes what `start` takes. `as` is left out where `data` holds the account and its add-ons from an earlier start. */
export async function startSignedIn({ as, modules = [], ...options }) {
    const pexlo = await start({ pc: options.desk?.folder, ...options });
    try {
        const main = await pexlo.window("main");
        if (as) {
            await pexlo.signIn(as);
            await main.invoke("settings_set", { settings: { onboarded: true } });
            for (const id of modules) await main.invoke("module_install", { id });
        } else {
            await until(async () => (await main.invoke("app_state")).profile, "the account");
        }
        return { pexlo, main };
    } catch (failure) {
        await pexlo.kill();
        throw failure;
    }
}

/** Fills the folder with about thirty games that really run, and gives it back. */
export function laySamplePc(folder) {
    execFileSync(fileURLToPath(new URL("pc/make.sh", import.meta.url)), [folder]);
    return folder;
}

export async function start(options = {}) {
    const { pc, data, service, ca, args = [], env = {}, program = built } = options;
    const home = data ?? mkdtempSync(join(tmpdir(), "pexlo-home-"));
    const runtime = join(home, "runtime");
    mkdirSync(runtime, { recursive: true, mode: 0o700 });
    const ownDesk = options.desk ? null : await openDesk({ display: env.DISPLAY ?? process.env.DISPLAY });
    const desk = options.desk ?? ownDesk;
    const port = await freePort();
    const environment = {
        ...process.env,
        ...homeIn(home),
        ...desk.session,
        QTWEBENGINE_REMOTE_DEBUGGING: `127.0.0.1:${port}`,
        PEXLO_LINK_ADDRESS: "127.0.0.1:0",
        ...(pc && { PEXLO_PC: pc }),
        ...(service && { PEXLO_SERVICE: service.origin ?? service }),
        ...((ca ?? service?.ca) && trustSettings(ca ?? service.ca)),
        ...env,
    };
    const launchedAt = Date.now();
    const child = spawn(program, args, { env: environment, stdio: ["ignore", "ignore", "pipe"] });
    const log = [];
    child.stderr.setEncoding("utf8").on("data", (text) => log.push(text));
    const ended = new Promise((resolve) => {
        child.on("exit", (code, signal) => resolve(code ?? signal));
        child.on("error", (failure) => resolve(failure.message)); // there is no such program
    });

    let browser;
    try {
        browser = await connect(log, ended).catch((failure) => Promise.reject(new Error(`${failure.message}\n${log.join("")}`)));
    } catch (failure) {
        child.kill("SIGKILL");
        await ended;
        await cleanUp();
        if (failure.message.includes(portWasTaken)) return start(options);
        throw failure;
    }

    async function cleanUp() {
        await browser?.disconnect();
        await ownDesk?.close();
        if (!data) rmSync(home, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
    }
    const labels = new WeakMap(); // of a hidden window, whose page may sleep and answer nobody for minutes
    // A window that comes or goes this very moment is not listed.
    async function pages() {
        const labelled = async (target) => {
            const page = await target.page();
            const asked = page.evaluate(() => globalThis.pexloNative?.label).catch(() => undefined);
            const known = labels.get(target);
            const label = await (known ? Promise.race([asked, pause(20_000, known, { ref: false })]) : asked);
            labels.set(target, label);
            return page.isClosed() ? [] : [[label ?? page.url(), page]];
        };
        const targets = browser.targets().filter((target) => target.type() === "page");
        return new Map((await Promise.all(targets.map((target) => labelled(target).catch(() => [])))).flat());
    }
    const window = async (label) => driveWindow(await until(async () => (await pages()).get(label), `the window ${label}`));

    return {
        pid: child.pid,
        port,
        desk,
        display: desk.display,
        home,
        launchedAt,
        ended,
        log: () => log.join(""),
        // The first page there is, of a program without labels.
        anyPage: () => until(async () => (await browser.pages())[0], "a page"),
        windows: async () => [...(await pages()).keys()],
        window,
        async signIn(as) {
            const main = await window("main");
            await main.see("valid for");
            const tiles = await main.page.$$eval(".tile", (tiles) => tiles.map((tile) => tile.textContent));
            service.peer.approve({ code: tiles.join(""), as });
            await until(async () => (await main.invoke("app_state")).profile?.username === as, `the account of ${as}`);
        },
        async notesStay(seconds) {
            const main = await window("main");
            await main.page.waitForSelector("#app[data-v-app]"); // the page has sent its own choice by then
            // A note's page counts too, by the preferences that all pages share.
            await main.evaluate((seconds) => {
                const key = "pexlo.prefs";
                const prefs = JSON.parse(localStorage.getItem(key) ?? "{}");
                ((prefs.notifications ??= {}).popup ??= {}).seconds = seconds;
                localStorage.setItem(key, JSON.stringify(prefs));
                dispatchEvent(new StorageEvent("storage", { key }));
            }, seconds);
            await main.invoke("notification_style_set", { seconds, left: false, overGames: true });
        },
        again: (...more) => run(program, more, environment),
        async stop() {
            if (child.exitCode === null && child.signalCode === null) child.kill("SIGTERM");
            const code = await within(ended, "Pexlo to end")
                .catch((failure) => {
                    child.kill("SIGKILL");
                    throw failure;
                })
                .finally(cleanUp);
            return code;
        },
        async kill() {
            child.kill("SIGKILL");
            await ended;
            await cleanUp();
        },
    };
}

// One window's page. `page` is puppeteer's, for whatever has no word here.
function driveWindow(page) {
    page.setDefaultTimeout(patience);
    return {
        page,
        async invoke(command, args = {}) {
            const [succeeded, value] = await page.evaluate(
                (command, args) =>
                    pexloNative.invoke(command, args).then(
                        (value) => [true, value],
                        (text) => [false, text],
                    ),
                command,
                args,
            );
            if (!succeeded) throw value;
            return value;
        },
        next(event) {
            return page.evaluate(
                (event) =>
                    new Promise((resolve) => {
                        const stop = pexloNative.listen(event, (payload) => {
                            stop();
                            resolve(payload);
                        });
                    }),
                event,
            );
        },
        evaluate: (...question) => page.evaluate(...question),
        // "text=Play" is what shows that text or is called so; anything else is a CSS selector.
        async click(target) {
            const name = target.replace(/^text=/, "");
            const selector = name === target ? target : `::-p-text(${name})`;
            // A page that draws itself anew takes the element away between finding and clicking it.
            await until(async () => {
                const element = await page.waitForSelector(selector, { visible: true });
                return element.click().then(
                    () => true,
                    (failure) => {
                        if (!/detached|not clickable/.test(failure.message)) throw failure;
                    },
                );
            }, target);
        },
        async type(selector, text) {
            await (await page.waitForSelector(selector, { visible: true })).type(text);
        },
        see: (text) => page.waitForSelector(`::-p-text(${text})`, { visible: true }),
        // For words that go by themselves: the page is watched before `act` brings them about.
        async seeAfter(act, text) {
            const shown = page.evaluate(
                (text) =>
                    new Promise((resolve) => {
                        const watcher = new MutationObserver(() => {
                            if (!document.body.innerText.includes(text)) return;
                            watcher.disconnect();
                            resolve();
                        });
                        watcher.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
                    }),
                text,
            );
            shown.catch(() => {}); // if `act` fails, that is what is told
            await page.evaluate(() => {}); // it watches by now
            await act();
            await within(shown, `"${text}"`);
        },
        picture: (file) => page.screenshot({ path: file }),
    };
}

// The engine opens its debugging port a little after it starts. Another program may have taken it meanwhile, and be driven
// in its place: the address counts that this one tells.
function connect(log, ended) {
    let end;
    void ended.then((code) => (end = code));
    return until(async () => {
        if (end !== undefined) throw new Error(`Pexlo ended at its start with ${end}:`);
        const said = log.join("");
        if (said.includes(portWasTaken)) throw new Error(portWasTaken);
        const [, address] = said.match(/DevTools listening on (ws:\S+)\s/) ?? [];
        return address && puppeteer.connect({ browserWSEndpoint: address, defaultViewport: null });
    }, "the program's pages");
}

function run(file, args, env) {
    return within(
        new Promise((resolve, reject) => {
            spawn(file, args, { env, stdio: "ignore" }).on("error", reject).on("exit", resolve);
        }),
        "the second start to end",
    );
}

function freePort() {
    return new Promise((resolve) => {
        const server = createServer().listen(0, "127.0.0.1", () => {
            const { port } = server.address();
            server.close(() => resolve(port));
        });
    });
}
