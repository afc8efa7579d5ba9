// What encryption keeps from a service that lies, from somebody who knows the password, and from whoever finds the PC.

import assert from "node:assert/strict";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { identityOf, newSecrets, published } from "../service/e2e/sealing.mjs";
import { startService } from "../service/service.mjs";
import { deviceOf } from "./devices.mjs";
import { openDesk, startSignedIn, until } from "./driver.mjs";

const words = "marzipan-lighthouse";
const data = mkdtempSync(join(tmpdir(), "pexlo-dishonest-"));
let service, desk, pexlo, main, recoveryKey;

const open = async (as) => ({ pexlo, main } = await startSignedIn({ service, desk, data, as }));
const keysAre = (state) => until(async () => (await main.invoke("e2e_status")).state === state, `keys that are ${state}`);
const koraWrites = (text) => service.peer.push({ type: "message", from: "kora", to: "mira", text });
const newKeysOf = ({ userId, username }, generation) => ({
    userId,
    username,
    ...published(identityOf({ id: userId }, newSecrets()), generation),
});

function filesWith(text, form = "utf8") {
    const files = readdirSync(data, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath ?? entry.path, entry.name));
    return files.filter((file) => existsSync(file) && readFileSync(file).includes(Buffer.from(text, form)));
}

before(async () => {
    [service, desk] = await Promise.all([startService(), openDesk({ keyring: true })]);
    await open("mira");
    await keysAre("ready");
    recoveryKey = (await main.invoke("e2e_recovery_key")).key;
});
after(async () => {
    await pexlo?.stop();
    await Promise.all([desk?.close(), service?.stop()]);
    rmSync(data, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

test("the service cannot put one friend's words into another's mouth", async () => {
    koraWrites(words);
    const { items } = await main.invoke("messages_with", { username: "kora" });
    assert.equal(items.at(-1).body, words);
    let koras;
    service.peer.script({ on: "GET A/app/messages/with/{name}", change: (answer) => ((koras = answer.items), answer) });
    await main.invoke("messages_with", { username: "kora" });
    service.peer.script({ on: "GET A/app/messages/with/{name}", change: (answer) => ({ ...answer, items: koras }) });
    const forged = await main.invoke("messages_with", { username: "yuki" });
    assert.equal(forged.items.at(-1).locked, "unreadable");
});

test("when the PC was unlinked from elsewhere, no message is found on it", async () => {
    await main.invoke("e2e_peer_trust", { username: "kora", verified: true, acceptNew: false });
    await main.invoke("chat_open", { username: "kora" });
    const chat = await pexlo.window("chat-kora");
    await chat.see(words);
    await until(() => filesWith("pexlo.chat.kora").length, "the conversation to reach the disk");
    service.peer.revoke("mira");
    await main.see("valid for");
    await pexlo.stop();
    assert.notDeepEqual(filesWith("pexlo.chat.kora"), []);
    assert.deepEqual([...filesWith(words), ...filesWith(words, "utf16le")], []);
});

test("a session that the service ended does not make it forget whom the person has verified", async () => {
    const forged = {};
    service.peer.script({
        on: "POST A/app/e2e/keys",
        times: Infinity,
        change: ({ keys }) => ({ keys: keys.map((one) => (forged[one.username] ??= newKeysOf(one, 1))) }),
    });
    await open("mira");
    await main.invoke("e2e_restore", { key: recoveryKey });
    assert.equal((await main.invoke("e2e_peer", { username: "kora" })).state, "changed");
});

test("keys that somebody with the password makes are noticed, and not taken without a scan", async () => {
    const stranger = deviceOf(service, "mira");
    const { enc, sign, generation, certificate } = newKeysOf(await stranger("GET", "/app/e2e/me"), 2);
    const backup = Buffer.alloc(96).toString("base64");
    await stranger("PUT", "/app/e2e/me", { enc, sign, generation, certificate, backup });
    koraWrites("Are you there?");
    await main.see("Your account has new keys, and they were not made on this PC");
    await assert.rejects(main.invoke("link_unlock_ask"), (text) => text.includes("only from a device that scans its code"));
});
