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
    keysAre = (state) => until(async () => (await this.main.invoke("e2e_status")).state === state, `keys that are ${state}`);
}
const [first, second] = [new Pc("first"), new Pc("second")];

before(async () => {
    service = await startService();
});
after(async () => {
    for (const pc of [first, second]) {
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
    await second.main.seeAfter(() => first.main.click("dialog footer .primary"), "Your messages can be read on this PC now.");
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
