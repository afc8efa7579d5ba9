// Add-ons: they install with one press, have a place of their own, keep themselves up to date, and reach only what is theirs.

import assert from "node:assert/strict";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { start, until } from "./driver.mjs";

const [pc, data] = ["pc", "data"].map((name) => mkdtempSync(join(tmpdir(), `pexlo-modules-${name}-`)));
let service, pexlo, main;

before(async () => {
    service = await startService();
    pexlo = await start({ service, pc, data });
    main = await pexlo.window("main");
    await pexlo.signIn("mira");
    await main.see("Here is what we found");
});
after(async () => {
    await pexlo?.stop();
    await service?.stop();
    for (const folder of [pc, data]) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

const named = (name) => `::-p-aria(${name})`;
const inSidebar = (name) => `nav[aria-label=Places] ::-p-text(${name})`;
const offer = (module) => service.peer.push({ type: "module", ...module });
const installed = async (id) => (await main.invoke("module_installed")).find((module) => module.id === id)?.installed;

/** Reloads the page with its long waits in the test's hand: `pass(30_000)` ends those of that length. */
async function takeOverTimers() {
    await main.page.evaluateOnNewDocument(() => {
        globalThis.waits = [];
        for (const name of ["setTimeout", "setInterval"]) {
            const real = globalThis[name];
            globalThis[name] = (work, time, ...more) =>
                time >= 30_000 ? -waits.push({ work, time }) : real(work, time, ...more);
        }
    });
    await main.page.reload();
}
const isWaiting = (time) => main.page.waitForFunction((time) => waits.some((wait) => wait.time === time), {}, time);
async function pass(time) {
    await isWaiting(time);
    await main.evaluate((time) => {
        const due = waits.filter((wait) => wait.time === time);
        waits = waits.filter((wait) => wait.time !== time);
        setTimeout(() => due.forEach(({ work }) => work()));
    }, time);
}

test("the first steps offer the add-ons, and bring the servers", async () => {
    await main.click("text=Continue");
    for (const name of ["Clips", "Notes", "Servers", "Vault"]) await main.see(name);
    await main.click("text=Continue");
    await main.click("text=Start Pexlo");
    await main.see("How should your servers look?");
    await main.click("text=Done");
    await main.page.waitForSelector(inSidebar("Servers"));
    assert.equal((await service.peer.request("PUT A/app/modules/{id}")).path, "/api/v1/desktop/app/modules/community");
});

test("Notes installs, keeps a note, and has its settings and its badge", async () => {
    await takeOverTimers();
    await main.page.waitForFunction(() => globalThis.__pexlo);
    // The place of one that is missing leads to the add-ons.
    await main.evaluate(() => __pexlo.go("module:notes"));
    await main.click(named("Add Notes"));
    await main.click(inSidebar("Notes"));
    await main.click("text=New note");
    await main.type(".notes-list input", "Tidewright");
    assert.equal(await main.evaluate(() => getComputedStyle(document.querySelector(".notes-list")).display), "grid");

    await main.evaluate(() => __pexlo.openSettings("module:notes"));
    await main.click(".notes-setting [role=switch]");
    await main.page.waitForFunction(() =>
        [...document.querySelectorAll(".place")].some((place) => /1\s*Notes/.test(place.textContent)),
    );
});

test("a download that breaks off leaves the installed version", async () => {
    const { size } = offer({ id: "notes", version: "1.1.0" });
    service.peer.script({ on: "GET A/modules/files/{file}", body: "x".repeat(size), cut: 100 });
    // When the end comes together with the beginning, the latter is lost: then nothing has answered.
    await assert.rejects(main.invoke("module_install", { id: "notes" }), /^(said:The download broke off|offline)/);
    assert.equal(await installed("notes"), "1.0.0");
});

test("a newer version replaces it by itself, but not while somebody types", async () => {
    await main.click(inSidebar("Notes"));
    await main.type(".notes-list textarea", "The safe: 4711");
    await pass(20 * 60_000);
    await pass(30_000);
    await isWaiting(30_000);
    assert.equal(await installed("notes"), "1.1.0");
    assert.equal(await main.evaluate(() => document.activeElement.value), "The safe: 4711");

    await main.evaluate(() => document.activeElement.blur());
    await Promise.all([main.page.waitForNavigation(), pass(30_000)]);
    await main.click(inSidebar("Notes"));
    const text = await main.page.waitForSelector(".notes-list textarea");
    assert.equal(await text.evaluate(({ value }) => value), "The safe: 4711");
    await main.page.waitForSelector("script[src$='notes/index.js?v=1.1.0']");
});

test("a script cannot change the settings or reach the account through the host", async () => {
    const script = `
        const tries = [__pexlo.call("settings_set", { settings: { phoneRemote: true } }), __pexlo.api("probe", "GET", "/app/account"), __pexlo.api("wishlist", "GET", "/app/wishlist")];
        Promise.allSettled(tries).then((all) => (window.outcomes = all.map(({ status, reason }) => reason ?? status)));`;
    offer({ id: "probe", name: "Probe", files: { "index.js": `{${script}}` } });
    await main.invoke("module_install", { id: "probe" });
    assert.deepEqual(await until(() => main.evaluate("window.outcomes")), ["rejected:400", "rejected:400", "fulfilled"]);
    assert.equal((await main.invoke("app_state")).settings.phoneRemote, false);
});

test("a script that leaves no page says so, and its place goes with it", async () => {
    await main.click(inSidebar("Probe"));
    await main.see("Probe could not be opened. Remove it and install it again.");
    await main.evaluate("delete window.outcomes");
    await main.click("text=Try again");
    await until(() => main.evaluate("window.outcomes"), "the script to run again");

    await main.invoke("module_remove", { id: "probe" });
    await main.see("More to add");
});

test("a page that throws while it is drawn says so, and is drawn again when asked", async () => {
    const script = `let tries = 0;
        const Page = () => { if (!tries++) throw new Error("not yet"); return Vue.h("p", "Drawn after all"); };
        window.PexloModule_shaky = { Page };`;
    offer({ id: "shaky", name: "Shaky", files: { "index.js": `{${script}}` } });
    await main.invoke("module_install", { id: "shaky" });
    await main.click(inSidebar("Shaky"));
    await main.see("Shaky could not be opened.");
    await main.click("text=Try again");
    await main.see("Drawn after all");
});

test("an add-on that hangs is left out of the third start, until it has an update", async () => {
    const says = `__pexlo.api("wishlist", "GET", "/app/wishlist?stuck");`;
    offer({ id: "stuck", name: "Stuck", files: { "index.js": `${says} for (;;);` } });
    const storage = join(data, "data/net.pexlo.desktop/page/Local Storage/leveldb");
    const kept = () => readdirSync(storage).map((name) => readFileSync(join(storage, name), "latin1"));
    const hangs = (times) =>
        until(() => {
            const runs = service.peer.requests("GET A/app/wishlist").filter(({ query }) => "stuck" in query);
            return runs.length === times && kept().some((text) => text.includes(`"stuck":{"version":"1.0.0","times":${times}}`));
        }, `hang ${times}`);

    main.invoke("module_install", { id: "stuck" }).catch(() => {}); // the page never hears the answer
    await hangs(1);
    await pexlo.kill();
    pexlo = await start({ service, pc, data });
    await hangs(2);
    await pexlo.kill();
    pexlo = await start({ service, pc, data });
    main = await pexlo.window("main");
    await main.see("Stuck was left out");
    await main.page.waitForSelector("script[src*='notes/index.js']");

    offer({
        id: "stuck",
        name: "Stuck",
        version: "1.0.1",
        files: { "index.js": "PexloModule_stuck = { Page: () => 'Mended' }" },
    });
    await main.invoke("module_install", { id: "stuck" });
    await main.click(inSidebar("Stuck"));
    await main.see("Mended");
});

test("the staff's add-ons leave with the account, the others stay", async () => {
    offer({ id: "admin", staff: true, files: { "index.js": "window.PexloModule_admin = { Page: () => null };" } });
    await main.invoke("module_install", { id: "admin" });
    await main.page.waitForSelector("script[src*='admin/index.js']");
    await main.invoke("unpair");
    await main.page.waitForFunction(() => !document.querySelector("script[src*='admin/index.js']"));
    assert.deepEqual([await installed("admin"), await installed("notes")], [undefined, "1.1.0"]);
});
