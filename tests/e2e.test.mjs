// End-to-end encryption between real programs, with another implementation as the phone and as the witness.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";

import { startService } from "../service/service.mjs";
import { deviceOf, readCode } from "./devices.mjs";
import { openDesk, start, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-e2e-"));
const words = "marzipan-lighthouse"; // stands in everything that is sealed
const secrets = [Buffer.from(words)];
const logs = [];
let service, phone, channel, place, item;

class Pc {
    static all = [];

    constructor(name) {
        this.home = join(folder, name);
        Pc.all.push(this);
    }
    async start() {
        mkdirSync(this.home, { recursive: true });
        this.desk ??= await openDesk({ keyring: true });
        this.pexlo = await start({ service, desk: this.desk, data: this.home, pc: this.home });
        logs.push(this.pexlo.log);
        this.main = await this.pexlo.window("main");
    }
    async restart() {
        await this.pexlo.kill();
        await this.start();
    }
    async pair(as) {
        await this.invoke("settings_set", { settings: { onboarded: true } });
        await this.pexlo.signIn(as);
    }
    invoke = (command, args) => this.main.invoke(command, args);
    text = (selector) => until(() => this.main.evaluate((css) => document.querySelector(css)?.textContent, selector), selector);
    inState = (state) => until(async () => (await this.invoke("e2e_status")).state === state, `keys that are ${state}`);
    readCode = () => readCode(this.main, join(folder, "code.png"));

    /** The identity as the witness finds it in the published backup, with this PC's recovery key. */
    async identity(account, recoveryKey) {
        recoveryKey ??= (await this.invoke("e2e_recovery_key")).key;
        const me = witness("restore", await account("GET", "/app/e2e/me"), recoveryKey);
        const bytes = Buffer.from(me, "base64");
        secrets.push(bytes.subarray(16, 48), bytes.subarray(48, 80), bytes.subarray(84), Buffer.from(recoveryKey));
        return me;
    }
    async readsTheChannel() {
        await this.invoke("module_install", { id: "community" });
        const items = [{ id: "1", body: item, author: "mira" }];
        const [{ text, unverified }] = await this.invoke("e2e_group_open", { channel, kind: "msg", items });
        assert.deepEqual([text, unverified], [words, false]);
    }
}

const [first, second, friend] = [new Pc("first"), new Pc("second"), new Pc("friend")];
let mira, kora, korasPhone;

before(async () => {
    service = await startService();
    phone = deviceOf(service, "mira");
    korasPhone = deviceOf(service, "kora");
    channel = (await phone("GET", "/app/community/servers"))[0].channels[0].id;
    await Promise.all(Pc.all.map((pc) => pc.start()));
});
after(async () => {
    for (const pc of Pc.all) {
        await pc.pexlo?.stop();
        await pc.desk?.close();
    }
    await service?.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

// Debian's own Python, which has its packages.
function witness(name, ...args) {
    const file = fileURLToPath(new URL("e2e/witness.py", import.meta.url));
    return JSON.parse(execFileSync("/usr/bin/python3", [file, name], { input: JSON.stringify(args) }));
}

const envelopesPosted = () =>
    service.peer.requests("POST A/app/community/channels/{id}/keys").flatMap(({ body }) => body.envelopes);

test("the recovery key on the screen opens the published backup", async () => {
    await first.pair("mira");
    await first.main.click("text=Not now");
    await first.main.click("::-p-aria(Settings)");
    await first.main.click("text=Encryption");
    await first.main.click("text=Show the key");
    const shown = (await first.text(".groups")).match(/.{4}/g).join("-");
    assert.equal(await first.readCode(), shown);
    mira = await first.identity(phone, shown);
    await first.main.click("button ::-p-text(Copy)");
    const paste = (format) => first.desk.run("xclip", ["-o", "-selection", "clipboard", "-t", format]).catch(() => "");
    await until(async () => (await paste("UTF8_STRING")) === shown, "the key to be pasted");
    assert.equal(await paste("x-kde-passwordManagerHint"), "secret", "so that no history keeps it");
    await first.main.click("text=I have kept it");
    await until(async () => !(await first.invoke("e2e_status")).recoveryPending, "the confirmation");
});

test("a PC that is killed while it publishes its first keys has them afterwards", async () => {
    const earlier = service.peer.requests("PUT A/app/e2e/me").length;
    service.peer.script({ on: "PUT A/app/e2e/me", delay: 1000 });
    await friend.pair("kora");
    await until(() => service.peer.requests("PUT A/app/e2e/me").length > earlier, "the publication");
    await friend.restart();
    await friend.inState("ready");
    kora = await friend.identity(korasPhone);
});

test("two accounts see the same safety number", async () => {
    const numbers = [
        (await first.invoke("e2e_peer", { username: "kora" })).safetyNumber,
        (await friend.invoke("e2e_peer", { username: "mira" })).safetyNumber,
    ];
    assert.deepEqual(numbers, Array(2).fill(witness("safety_number", mira, kora)));
});

test("the witness opens messages, and what it seals opens here", async () => {
    await first.invoke("message_send", { to: "kora", body: words, reference: "reference-1" });
    const { body } = (await service.peer.request("POST A/app/messages")).body;
    for (const reader of [kora, mira])
        assert.deepEqual(witness("open_direct", reader, mira, body), { v: 1, t: words, r: "reference-1" });

    const answer = witness("seal_direct", kora, mira, { v: 1, t: `${words} too`, r: "" });
    await korasPhone("POST", "/app/messages", { to: "mira", body: answer, ref: "reference-2" });
    const { items } = await first.invoke("messages_with", { username: "kora" });
    assert.deepEqual(
        items.slice(-2).map(({ body }) => body),
        [words, `${words} too`],
    );
});

test("the same goes for a channel's key, items, documents and signals", async () => {
    await first.invoke("module_install", { id: "community" });
    item = await first.invoke("e2e_group_seal_message", { channel, text: ` ${words} `, reference: "r3" });
    place = witness("open_direct", kora, mira, envelopesPosted().find(({ username }) => username === "kora").wrapped);
    secrets.push(Buffer.from(place.k, "base64"));
    assert.deepEqual(witness("open_item", place, mira, "msg", item), { v: 1, t: words, r: "r3" });
    await friend.readsTheChannel();

    const note = witness("seal_item", place, kora, "note", { v: 1, t: words });
    const items = ["kora", "yuki"].map((author) => ({ id: author, body: note, author }));
    const rows = await first.invoke("e2e_group_open", { channel, kind: "note", items });
    assert.deepEqual(
        rows.map(({ text, locked }) => text ?? locked),
        [words, "unreadable"],
    );

    const data = randomBytes(100_000).toString("base64");
    assert.equal(witness("open_document", place, mira, await first.invoke("e2e_group_seal_doc", { channel, data })), data);
    const page = { id: "1", body: witness("seal_document", place, kora, data), author: "" };
    assert.equal((await first.invoke("e2e_group_open_doc", { channel, items: [page] }))[0].bytes, data);

    const signed = await first.invoke("e2e_group_sign", { channel, to: "kora", kind: "offer", payload: "sdp" });
    assert.equal(signed, witness("sign_voice", mira, kora, channel, "offer", "sdp"));
    const verify = (kind) => friend.invoke("e2e_group_verify", { channel, from: "mira", kind, wrapped: signed });
    assert.deepEqual([await verify("offer"), await verify("answer")], ["sdp", null]);

    for (const wrong of [{ channel: "general" }, { kind: "Msg" }, { items: Array(201).fill(items[0]) }])
        await assert.rejects(
            first.invoke("e2e_group_open", { channel, kind: "msg", items, ...wrong }),
            (text) => text === "rejected:400",
        );
});

test("a second PC asks for the keys, and gets them once the digits are compared", async () => {
    await second.pair("mira");
    await first.main.see("Your phone shows the same six digits?");
    assert.equal(await second.text(".digits"), await first.text(".digits"));
    assert.equal((await second.invoke("e2e_status")).state, "restore");
    await second.main.seeAfter(
        () => first.main.click("dialog footer .primary[aria-disabled=false]"),
        "Your messages can be read on this PC now.",
    );
    await second.readsTheChannel();
    await first.main.click("text=Done");
});

async function pairSecondAnew() {
    await second.invoke("unpair");
    await second.pair("mira");
    await first.main.see("Your phone shows the same six digits?");
}

test("refused there, it is unlocked by the recovery key", async () => {
    await pairSecondAnew();
    await first.main.click("text=Cancel");
    await second.main.click("text=No phone?");
    const { key } = await first.invoke("e2e_recovery_key");
    await second.main.seeAfter(
        () => second.main.type(".recovery input", `${key.toLowerCase()}\n`),
        "Your messages can be read on this PC now.",
    );
    await second.readsTheChannel();
    assert.equal(service.peer.requests("POST A/link/{id}/approve").length, 1);
});

test("a phone that scans a PC's code hands it the keys, while it is paired or later", async () => {
    async function scanAndAllow(beforeAllowing = async () => {}) {
        const { id, pub, proof, digits, handoff } = witness(
            "scan",
            await second.readCode(),
            randomBytes(32).toString("base64"),
            mira,
        );
        await phone("POST", `/link/${id}/join`, { pub, proof });
        await beforeAllowing(digits);
        await phone("POST", `/link/${id}/approve`, { handoff });
        await second.inState("ready");
        await second.readsTheChannel();
    }
    await second.invoke("unpair");
    service.peer.script({ on: "GET A/link/{id}", delay: 1000 }); // meanwhile it asks the other PC as well
    await scanAndAllow();

    await first.pexlo.stop(); // It would answer in the phone's place.
    await second.invoke("unpair");
    await second.pair("mira");
    await second.main.click("text=Scan a code instead");
    await scanAndAllow(async (digits) => assert.equal(await second.text(".digits"), digits));
    await first.start();
});

test("a phone that scans gets the keys after Allow", async () => {
    await first.main.click("::-p-aria(Settings)");
    await first.main.click("text=Encryption");
    await first.main.click("text=Add a phone");
    const [code, own] = [await first.readCode(), randomBytes(32).toString("base64")];
    const { id, pub, proof } = witness("scan", code, own);
    secrets.push(Buffer.from(code.split("#")[1], "base64url").subarray(50), Buffer.from(code));
    service.peer.push({ type: "join", link: id, name: "Pocket", pub, proof });
    await first.main.see("Allow Pocket?");
    assert.equal(service.peer.link(id).handoff, null);
    await first.main.click("dialog footer .primary[aria-disabled=false]");
    await first.main.see("Pocket is linked");
    assert.equal(witness("scan", code, own, null, service.peer.link(id).handoff).opened, mira);
});

test("wherever a reset is cut off, the recovery key that is shown afterwards opens the backup", async () => {
    const cuts = [
        { on: "GET A/app/e2e/me", delay: 1000, cut: true, kill: true },
        { on: "PUT A/app/e2e/me", delay: 1000, kill: true }, // it arrives
        { on: "PUT A/app/e2e/me", delay: 1000, cut: true, kill: true }, // it is lost
        { on: "PUT A/app/e2e/me", cut: true },
    ];
    for (const { kill, ...script } of cuts) {
        const earlier = service.peer.requests(script.on).length;
        service.peer.script(script);
        const reset = friend.invoke("e2e_reset").catch(() => {});
        await until(() => service.peer.requests(script.on).length > earlier, script.on);
        await (kill ? friend.restart() : reset.then(() => friend.invoke("e2e_group_sync", { channel })));
        await friend.inState("ready");
        await friend.identity(korasPhone);
    }
    assert.equal((await friend.invoke("e2e_status")).generation, 4);
});

test("changed keys get no message and no channel key until they are accepted, also after a restart", async () => {
    const send = () => first.invoke("message_send", { to: "kora", body: words, reference: "reference-4" });
    const korasEnvelopes = () => envelopesPosted().filter(({ username }) => username === "kora").length;
    const earlier = korasEnvelopes();
    await first.restart();
    await first.inState("ready");
    await assert.rejects(send(), (text) => text.includes("encryption keys have changed"));
    assert.deepEqual((await first.invoke("e2e_group_sync", { channel })).changed, ["kora"]);
    assert.equal(korasEnvelopes(), earlier);

    await first.invoke("e2e_peer_trust", { username: "kora", verified: false, acceptNew: true });
    await send();
    await first.invoke("e2e_group_sync", { channel });
    await friend.restart();
    await friend.inState("ready");
    await friend.readsTheChannel();
});

test("no key and no sealed word is in a request, a file or the log", async () => {
    for (const pc of Pc.all) await pc.pexlo.stop();
    const files = readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => join(entry.parentPath ?? entry.path, entry.name));
    assert.ok(files.some((file) => file.endsWith(".db")));
    const places = [
        ["the requests", Buffer.from(JSON.stringify(service.peer.requests()))],
        ...logs.map((log) => ["a log", Buffer.from(log())]),
        ...files.map((file) => [file, readFileSync(file)]),
    ];
    // Inside a longer base64 text a secret may begin at any of three places.
    const inBase64 = (secret, form) => [0, 1, 2].map((skipped) => secret.subarray(skipped).toString(form).slice(0, 20));
    const forms = secrets.flatMap((secret) => [
        secret,
        secret.toString("hex"),
        Buffer.from(secret.toString("latin1"), "utf16le"),
        ...["base64", "base64url"].flatMap((form) => (secret.length < 40 ? inBase64(secret, form) : [])),
    ]);
    for (const [name, content] of places) assert.ok(!forms.some((form) => content.includes(form)), name);
});
