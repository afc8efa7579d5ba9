// An account's keys while they are being made: what stays open behind new ones, and whose count when two PCs make some.

import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { deviceOf } from "./devices.mjs";
import { openDesk, startSignedIn, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-new-keys-"));
let service;

const press = async ({ main }, button) => (await main.page.$(button))?.click().catch(() => {}); // it may go just then

class Pc {
    constructor(name) {
        this.data = join(folder, name);
    }
    async start(options) {
        this.desk ??= await openDesk({ keyring: true });
        Object.assign(this, await startSignedIn({ service, desk: this.desk, data: this.data, ...options }));
    }
    async restart() {
        await this.pexlo.kill();
        await this.start();
    }
    async restoreFrom(other) {
        const { key } = await other.main.invoke("e2e_recovery_key");
        await this.main.invoke("e2e_restore", { key });
    }
    /** Signing out may fail, and the request for a code too. */
    async signInAgain(as) {
        const signOut = () => this.main.invoke("unpair").then(() => true);
        await until(() => signOut().catch(() => false), "the sign-out");
        await until(async () => {
            if (await this.main.page.$("::-p-text(valid for)")) return true;
            await press(this, "::-p-text(Get a new code)");
        }, "a code");
        await this.pexlo.signIn(as);
    }
    /** As often as it takes: an earlier question may still stand there, or a request have failed. */
    async takeKeysFrom(other) {
        await until(async () => {
            await press(this, "::-p-text(Ask again)");
            const asked = await other.main.invoke("link_state");
            if (asked?.stage === "confirm") await other.main.invoke("link_phone_answer", { allow: true }).catch(() => {});
            return (await this.main.invoke("e2e_status")).state === "ready";
        }, "the other PC's keys");
    }
    write = (channel, text) => this.main.invoke("e2e_group_seal_message", { channel, text, reference: "r" });
    async read(channel, written) {
        const items = written.map(([author, body], i) => ({ id: String(i), body, author }));
        const rows = await this.main.invoke("e2e_group_open", { channel, kind: "msg", items });
        return rows.map(({ text, locked }) => text ?? locked);
    }
    keysAre = (state) => until(async () => (await this.main.invoke("e2e_status")).state === state, `keys that are ${state}`);
}
const [first, second, friend] = [new Pc("first"), new Pc("second"), new Pc("friend")];

before(async () => {
    service = await startService();
});
after(async () => {
    for (const pc of [first, second, friend]) {
        await pc.pexlo?.stop();
        await pc.desk?.close();
    }
    await service?.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

test("of two PCs that set an account up at once, the one that waited for its keyring leaves the other's keys", async () => {
    const published = () => service.peer.requests("PUT A/app/e2e/me").length;
    second.desk = await openDesk({ keyring: true });
    await second.desk.lockKeyring();
    await second.start({ as: "mira" });
    await until(() => service.peer.requests("GET A/app/e2e/me").length, "the look for the account's keys");
    await first.start({ as: "mira" });
    await first.keysAre("ready");
    await second.desk.answerKeyring("secret");

    await first.main.see("Your phone shows the same six digits?");
    await second.main.seeAfter(
        () => first.main.click("dialog footer .primary[aria-disabled=false]"),
        "Your messages can be read on this PC now.",
    );
    for (const pc of [second, first]) {
        await pc.restart();
        await pc.keysAre("ready");
    }
    assert.equal(published(), 1);
});

test("behind new keys the channels stay open, also those that were not looked at for long", async () => {
    const { main } = first;
    await main.invoke("module_install", { id: "community" });
    const [{ channels }] = await deviceOf(service, "mira")("GET", "/app/community/servers");
    const texts = channels.filter(({ kind }) => kind === "TEXT").map(({ id }) => id);
    const write = (channel) => first.main.invoke("e2e_group_seal_message", { channel, text: `In ${channel}`, reference: "r" });
    const written = new Map();
    for (const channel of texts) written.set(channel, [await write(channel)]);

    await first.restart();
    await first.main.click("::-p-aria(Settings)");
    await first.main.click("text=Encryption");
    await first.main.click(`::-p-aria([name="Make new keys"][role="button"])`);
    await first.main.click("dialog footer .danger");
    await first.main.see("This PC has new keys");
    await first.restart();
    await first.keysAre("ready");

    for (const again of [false, true]) {
        for (const [channel, bodies] of written) {
            const items = bodies.map((body, i) => ({ id: String(i), body, author: "mira" }));
            const opened = await first.main.invoke("e2e_group_open", { channel, kind: "msg", items });
            assert.deepEqual(
                opened.map(({ text }) => text),
                bodies.map(() => `In ${channel}`),
            );
            if (!again) bodies.push(await write(channel));
        }
        if (again) return;
        await first.restart();
        await first.keysAre("ready");
    }
});

test("a PC that runs on while another one makes new keys makes no channel's key for the old ones, and believes the phone", async () => {
    const [{ channels }] = await deviceOf(service, "mira")("GET", "/app/community/servers");
    const keysOf = "A/app/community/channels/{channel}/keys";
    const allowed = () => service.peer.requests("PUT A/app/remote/allowed").filter(({ body }) => body.allowed);
    await second.main.invoke("settings_set", { settings: { phoneRemote: true } });
    await until(() => allowed().length, "the phone's permission");
    await second.restoreFrom(first);
    await second.main.invoke("module_install", { id: "community" });
    await second.write(channels[0].id, "Ahoy");
    await first.main.invoke("e2e_reset");

    const made = () => service.peer.requests(`POST ${keysOf}`).filter(({ device }) => device === allowed()[0].device).length;
    const before = made();
    service.peer.script({ on: `GET ${keysOf}`, change: (answer) => ({ ...answer, rotate: true }) }); // a member has left
    const overtaken = (text) => text.includes("encryption keys that this PC does not have yet");
    await assert.rejects(second.main.invoke("e2e_group_sync", { channel: channels[0].id }), overtaken);
    assert.equal(made(), before);

    await second.restoreFrom(first);
    await first.main.invoke("e2e_reset");
    const { key } = await first.main.invoke("e2e_recovery_key");
    service.peer.push({ type: "remote", to: "mira", device: allowed()[0].device, action: "play", recoveryKey: key });
    assert.equal((await service.peer.request("POST A/app/remote/result")).body.outcome, "keys");
    await second.keysAre("restore");
});

test("a PC that signs in anew reads and writes also where a friend with new keys had passed the channel's key on", async () => {
    const [{ channels }] = await deviceOf(service, "mira")("GET", "/app/community/servers");
    const channel = channels.find(({ kind }) => kind !== "TEXT").id; // nobody has written there
    await friend.start({ as: "kora", modules: ["community"] });
    await first.main.invoke("e2e_peer_trust", { username: "kora", verified: false, acceptNew: true });
    await friend.write(channel, "From Kora");
    const written = [["mira", await first.write(channel, "From Mira")]];
    await friend.main.invoke("e2e_reset");
    written.push(["kora", await friend.write(channel, "From Kora's new keys")]);

    await second.restoreFrom(first);
    await second.signInAgain("mira");
    await second.takeKeysFrom(first);
    await second.main.invoke("module_install", { id: "community" });
    written.push(["mira", await second.write(channel, "From Mira's other PC")]);
    const texts = ["From Mira", "From Kora's new keys", "From Mira's other PC"];
    for (const pc of [second, friend]) assert.deepEqual(await pc.read(channel, written), texts);
});

test("a service that turns every tenth request away while keys are made, restored and handed over shuts nobody out", async () => {
    const [{ channels }] = await deviceOf(service, "mira")("GET", "/app/community/servers");
    const written = [];
    const write = async (pc) => {
        for (const { id, name } of channels) written.push([id, name, await pc.write(id, name)]);
    };
    const readAll = async (pc, texts) => {
        for (const [id, name, body] of texts) assert.deepEqual(await pc.read(id, [["mira", body]]), [name]);
    };
    const insist = async (act) => {
        const succeeds = async () => {
            await act();
            return true;
        };
        await until(() => succeeds().catch(() => false), act);
    };

    await write(first);
    service.peer.busy(10);
    await insist(() => first.main.invoke("e2e_reset"));
    await insist(() => second.restoreFrom(first));
    await second.signInAgain("mira");
    await second.takeKeysFrom(first);
    service.peer.busy();

    await readAll(first, written);
    const before = written.length; // signed with keys that a PC which signs in anew has never known
    await write(first);
    await insist(() => second.main.invoke("module_install", { id: "community" }));
    await readAll(second, written.slice(before));
    await first.restart();
    await first.keysAre("ready");
    await readAll(first, written);
});
