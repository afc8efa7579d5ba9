// A copy of the one file installs itself, takes links, updates itself and goes again: by clicks, in a home of its own.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { appendFileSync, copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { readlinkSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { after, afterEach, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { homeIn } from "./desk.mjs";
import { openDesk, start, until } from "./driver.mjs";
import { within } from "./waiting.mjs";

const built = process.env.PEXLO_PROGRAM ?? fileURLToPath(new URL("../build/pexlo", import.meta.url));
const scratch = mkdtempSync(join(tmpdir(), "pexlo-setup-"));
const [home, download, newer] = ["home", "pexlo", "newer"].map((name) => join(scratch, name));
const folder = join(home, "My $programs");
const installed = join(folder, "pexlo");
const shortcut = join(home, "Desktop/net.pexlo.desktop.desktop");
const autostart = join(home, "config/autostart/net.pexlo.desktop.desktop");
const entry = join(home, "data/applications/net.pexlo.desktop.desktop");
const started = [];
let service, desk;

before(async () => {
    [service, desk] = await Promise.all([startService(), openDesk({ keyring: true })]);
    mkdirSync(home);
    copyFileSync(built, download);
});
afterEach(async () => {
    for (const pexlo of started.splice(0)) await pexlo.kill();
    // What the program started itself.
    await until(() => {
        const left = running(scratch);
        for (const { id } of left) attempt(() => process.kill(id, "SIGKILL"));
        return left.length === 0;
    });
});
after(async () => {
    await desk?.close();
    await service?.stop();
    rmSync(scratch, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
});

function attempt(work) {
    try {
        return work();
    } catch {
        return undefined; // the process has gone meanwhile
    }
}

const running = (below) =>
    readdirSync("/proc")
        .filter(Number)
        .map((id) => ({ id: Number(id), file: attempt(() => readlinkSync(`/proc/${id}/exe`)) }))
        .filter(({ file }) => file?.startsWith(below));

async function open(program, label, args = [], env = {}) {
    const pexlo = await start({ program, args, desk, service, data: home, env: { TMPDIR: scratch, ...env } });
    started.push(pexlo);
    return [pexlo, await pexlo.window(label)];
}

const button = (name) => `button ::-p-text(${name})`;
const picture = (window, name) => process.env.PEXLO_PICTURES && window.picture(join(process.env.PEXLO_PICTURES, `${name}.png`));

test("it installs into the folder that was chosen, and again while it runs", async () => {
    const [first, setup] = await open(download, "setup");
    await setup.click(button("Options"));
    await setup.click("input");
    await setup.evaluate(() => document.querySelector("input").select());
    await setup.type("input", folder);
    await setup.click("[aria-label='Open Pexlo when setup is done']");
    await picture(setup, "options");
    await setup.click(button("Install"));
    await setup.see("Pexlo is installed");
    await picture(setup, "installed");
    assert.equal(await first.stop(), 0);
    execFileSync("desktop-file-validate", [entry, shortcut, autostart]);
    assert.match(readFileSync(autostart, "utf8"), /programs\/pexlo" --background/);

    const [pexlo, main] = await open(installed, "main");
    await main.see("valid for");
    await main.evaluate(() => void pexloNative.listen("community:invite", () => (globalThis.invited = true)));
    await main.invoke("app_state");
    const env = { ...process.env, ...homeIn(home), ...desk.session };
    execFileSync("gio", ["open", "pexlo://server/abcd1234"], { env, stdio: "ignore" });
    await until(() => main.evaluate("globalThis.invited"), "the link");

    const [, again] = await open(download, "setup");
    await again.click(button("Options"));
    for (const name of ["Desktop shortcut", "Start with the PC", "Open Pexlo when setup is done"])
        await again.click(`[aria-label='${name}']`);
    await again.click(button("Reinstall"));
    await again.see("Pexlo is installed");
    await within(pexlo.ended, "the running copy to end");
    assert.deepEqual([shortcut, autostart].filter(existsSync), []);
});

test("an update takes the program's place and opens it, without bringing shortcuts back", async () => {
    copyFileSync(built, newer);
    appendFileSync(newer, "a newer version");
    service.peer.push({ type: "update", version: "99.0.0", file: newer });
    const [pexlo, main] = await open(installed, "main");
    await main.invoke("update_check");
    await until(async () => (await main.invoke("app_state")).update.state === "ready", "the update");
    main.invoke("update_install").catch(() => {}); // the page may be gone before the answer
    await within(pexlo.ended, "the old version to end");
    await until(
        () => running(join(home, "data")).length === 0 && running(folder).some(({ file }) => file === installed),
        "the new version",
    );
    execFileSync("cmp", [newer, installed]);
    assert.deepEqual([shortcut, autostart].filter(existsSync), []);

    // It calls itself by the number that the former one had, and is not fetched again for that.
    for (const { id } of running(folder)) process.kill(id, "SIGKILL");
    const [, updated] = await open(installed, "main");
    const looked = async () => {
        await updated.invoke("update_check");
        return (await updated.invoke("app_state")).update;
    };
    assert.equal((await looked()).state, "idle");
    service.peer.push({ type: "update", version: "99.1.0", file: built, signedAt: 1_700_000_000 });
    assert.match((await looked()).message, /older than the one that was installed last/);
});

test("a quiet removal ends the running program and takes its own copy along", async () => {
    const [pexlo, main] = await open(installed, "main");
    await main.see("valid for");
    await pexlo.again("--uninstall", "--quiet");
    await until(() => !readdirSync(scratch).some((name) => name.startsWith("pexlo-uninstall")), "the uninstaller's end");
    assert.deepEqual([folder, entry, join(home, "data/net.pexlo.desktop/pexlo.db")].filter(existsSync), []);
    assert.deepEqual(readdirSync(join(home, "data")), ["net.pexlo.desktop"], "the engine leaves no folder of its own");
});

test("the window removes only from a folder that it is installed in", async () => {
    const [, setup] = await open(download, "setup");
    await setup.see("Track the games you play");
    await setup.invoke("setup_install", { options: { desktopShortcut: false, startWithWindows: false } });
    const usual = join(home, "data/Programs/Pexlo");
    assert.ok(existsSync(join(usual, "pexlo")));
    await started.pop().kill();

    const [, refused] = await open(download, "setup", ["--uninstall-run", scratch]);
    await refused.click(button("Remove"));
    await refused.see("so nothing was removed");
    const [, window] = await open(download, "setup", ["--uninstall-run", usual]);
    await window.see("Remove Pexlo?");
    await picture(window, "remove");
    await window.click(button("Remove"));
    await window.see("Pexlo was removed");
    assert.deepEqual([usual, entry, download].filter(existsSync), [download]);
});

test("it goes also where the keyring's password is forgotten, and where nothing else has room", async () => {
    const usual = join(home, "data/Programs/Pexlo");
    const install = async () => {
        const [, setup] = await open(download, "setup");
        await setup.see("Track the games you play");
        await setup.invoke("setup_install", { options: { desktopShortcut: false, startWithWindows: false } });
        await started.pop().kill();
    };
    await install();
    const [pexlo] = await open(join(usual, "pexlo"), "main");
    await pexlo.signIn("mira");
    await pexlo.stop();

    await desk.lockKeyring();
    const [remover, window] = await open(download, "setup", ["--uninstall-run", usual]);
    await window.click(button("Remove"));
    await desk.answerKeyring();
    await window.see("could not take its sign-in out of the keyring");
    await picture(window, "forgotten");
    await window.click(button("Try again"));
    await window.see("Pexlo was removed");

    await install();
    const quietly = remover.again("--uninstall-run", usual, "--quiet");
    await desk.answerKeyring();
    assert.equal(await quietly, 0);
    assert.ok(!existsSync(usual));

    await desk.endKeyring();
    await desk.openKeyring();
    await install();
    const [, other] = await open(join(usual, "pexlo"), "setup", ["--uninstall"], { TMPDIR: "/dev/null" });
    await other.click(button("Remove"));
    await other.see("Pexlo was removed");
    assert.ok(!existsSync(usual));
});
