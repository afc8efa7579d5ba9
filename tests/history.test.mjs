// Whose the history on a PC is: it stays through other services, other data folders and a lost token, and goes with
// another person.

import assert from "node:assert/strict";
import { existsSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { openDesk, start, until } from "./driver.mjs";

const data = mkdtempSync(join(tmpdir(), "pexlo-history-"));
let desk, service, pexlo, main;

before(async () => {
    [desk, service] = await Promise.all([openDesk({ keyring: true }), startService()]);
});
after(async () => {
    await pexlo?.stop();
    await Promise.all([desk?.close(), service?.stop()]);
    rmSync(data, { recursive: true, force: true });
});

async function restart(changes = {}) {
    await pexlo?.stop();
    pexlo = await start({ desk, service, data, ...changes });
    main = await pexlo.window("main");
}
const signedIn = (name) => until(async () => (await main.invoke("app_state")).profile?.username === name, `${name}'s account`);
const games = async () => (await main.invoke("library_local")).map(({ name }) => name);

test("another service and another data folder leave a sign-in alone", async (t) => {
    await restart();
    await pexlo.signIn("mira");
    await main.invoke("game_add_manual", { path: `Z:${process.execPath}`, name: "Own" });

    const other = await startService();
    t.after(() => other.stop());
    await restart({ service: other });
    await main.see("valid for");
    await restart({ data: undefined });
    await pexlo.signIn("kora");

    await restart();
    await signedIn("mira");
    assert.deepEqual(await games(), ["Own"]);
});

test("a keyring that is locked at the start is asked for the account and its keys, and costs nothing that the page kept", async () => {
    const keys = async () => (await main.invoke("e2e_status")).state;
    await until(async () => (await keys()) === "ready", "mira's keys");
    await main.evaluate(() => localStorage.setItem("pexlo.chat.favorites", '["🦊"]'));
    await pexlo.stop();
    await desk.lockKeyring();

    await restart();
    await desk.answerKeyring(); // cancelled
    await main.see("stayed locked");
    await restart();
    await desk.answerKeyring("secret");
    await signedIn("mira");
    assert.equal(await keys(), "ready");
    assert.equal(await main.evaluate(() => localStorage.getItem("pexlo.chat.favorites")), '["🦊"]');
});

test("a start in the background waits for a slow keyring, and opens no window", async (t) => {
    await pexlo.stop();
    const keyring = desk.keyring.pid;
    const reports = () => service.peer.requests("PUT A/app/device/specs").length;
    const reportedBefore = reports();
    const gamesSocket = join(data, "runtime/pexlo-sdk");
    rmSync(gamesSocket, { force: true });

    process.kill(keyring, "SIGSTOP");
    t.after(() => process.kill(keyring, "SIGCONT"));
    pexlo = await start({ desk, service, data, args: ["--background"] });
    await until(() => existsSync(gamesSocket), "the start to go on without the keyring");
    process.kill(keyring, "SIGCONT");

    await until(() => reports() > reportedBefore, "the report of this PC");
    assert.deepEqual(await pexlo.windows(), []);
});

test("without the token, the history waits for its own account and for no other", async () => {
    const withoutKeyring = { env: { DBUS_SESSION_BUS_ADDRESS: "disabled:" } };
    await restart(withoutKeyring);
    await pexlo.signIn("mira");
    assert.deepEqual(await games(), ["Own"]);

    await pexlo.stop();
    rmSync(join(data, "data/net.pexlo.desktop/secrets.json"));
    await restart(withoutKeyring);
    await pexlo.signIn("kora");
    assert.deepEqual(await games(), []);
});
