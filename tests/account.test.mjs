// The account on a PC: a phone reads the code on the screen, the sign-in lasts over a restart, and ends when the
// service takes it back.

import assert from "node:assert/strict";
import { generateKeyPairSync } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { deviceOf, readCode } from "./devices.mjs";
import { laySamplePc, openDesk, start, startSignedIn, until } from "./driver.mjs";

const pc = mkdtempSync(join(tmpdir(), "pexlo-pc-"));
const data = mkdtempSync(join(tmpdir(), "pexlo-home-"));
let service, pexlo, main;

before(async () => {
    laySamplePc(pc);
    service = await startService();
    await open();
});
after(async () => {
    await pexlo?.stop();
    await service?.stop();
    for (const folder of [pc, data]) rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

async function open() {
    pexlo = await start({ service, pc, data });
    main = await pexlo.window("main");
}

// The program's own files that speak of somebody; its window's pages keep theirs elsewhere.
function filesAbout(name) {
    const folder = join(data, "data", "net.pexlo.desktop");
    const files = readdirSync(folder, { withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => entry.name);
    return files.filter((file) => readFileSync(join(folder, file)).includes(name));
}

test("a phone scans the code in the window and lets the PC in", async () => {
    await main.see("Scan with Pexlo on your phone");
    const text = await readCode(main, join(data, "pairing.png"));
    const [address, payload] = text.split("#");
    assert.equal(address, `${service.origin}/l`);
    const bytes = Buffer.from(payload, "base64url");
    assert.deepEqual([bytes.length, bytes[0], bytes[1]], [82, 1, 1]);
    const id = bytes
        .subarray(2, 18)
        .toString("hex")
        .replace(/^(.{8})(.{4})(.{4})(.{4})/, "$1-$2-$3-$4-");

    const phone = deviceOf(service, "mira");
    const pub = generateKeyPairSync("x25519").publicKey.export({ format: "der", type: "spki" }).subarray(-32).toString("base64");
    await phone("POST", `/link/${id}/join`, { pub });
    const changed = main.next("app:changed");
    await main.invoke("app_state"); // it listens by now
    await phone("POST", `/link/${id}/approve`, { handoff: Buffer.from("sealed keys").toString("base64") });
    await changed;
    const { paired, profile } = await main.invoke("app_state");
    assert.deepEqual([paired, profile.username], [true, "mira"]);
    await main.see("Here is what we found");
});

test("the account is there after a restart", async () => {
    await main.invoke("settings_set", { settings: { onboarded: true, friendToasts: false } });
    await pexlo.stop();
    await open();
    assert.equal((await main.invoke("app_state")).profile.username, "mira");
});

test("the service takes the sign-in back: the PC forgets the account and can be paired anew", async () => {
    const { displayName } = (await main.invoke("app_state")).profile;
    assert.notDeepEqual(filesAbout(displayName), []);
    service.peer.revoke("mira");
    await main.see("valid for");
    const state = await main.invoke("app_state");
    assert.deepEqual([state.paired, state.profile, state.settings.friendToasts], [false, null, false]);
    assert.deepEqual(await main.invoke("library_local"), []);
    assert.deepEqual(filesAbout(displayName), []);

    await pexlo.signIn("kora");
    await main.see("Tidewright");
});

// The keyring has the token by the time the program has ended.
async function signInWithKeyring(t, keyring, prepare = () => {}, as = "mira") {
    const desk = await openDesk({ keyring });
    t.after(() => desk.close());
    await prepare(desk);
    const begun = await startSignedIn({ desk, service, data: join(desk.folder, "mira"), as });
    return { desk, ...begun };
}
async function restart(t, desk) {
    const pexlo = await start({ desk, service, data: join(desk.folder, "mira") });
    t.after(() => pexlo.stop());
    return { pexlo, main: await pexlo.window("main") };
}

test("a keyring that starts after the program is awaited", async (t) => {
    const { desk, pexlo } = await signInWithKeyring(t, "late");
    await pexlo.stop();
    await desk.endKeyring();
    const { main } = await restart(t, desk);
    await main.see("waiting for the keyring");
    await desk.openKeyring();
    await until(async () => (await main.invoke("app_state")).profile?.username === "mira", "the account");
});

test("the latest sign-in or sign-out lasts though the keyring's question of the start stays open", async (t) => {
    const { desk, pexlo } = await signInWithKeyring(t, true);
    await pexlo.stop();
    await desk.lockKeyring();
    const asking = await start({ desk, service, data: join(desk.folder, "mira") });
    t.after(() => asking.kill());
    await desk.keyringAsks();
    const kept = () => readFileSync(join(desk.folder, "mira/data/net.pexlo.desktop/secrets.json"), "utf8");
    const keptAnew = (earlier) =>
        until(() => kept().includes("device-token") && kept() !== earlier && kept(), "the sign-in on the disk");
    await asking.signIn("mira");
    const earlier = await keptAnew();
    await (await asking.window("main")).invoke("unpair");
    await asking.signIn("kora");
    await keptAnew(earlier);
    await asking.kill();
    await desk.lockKeyring();
    const { pexlo: later, main } = await restart(t, desk);
    await until(async () => (await main.invoke("app_state")).profile?.username === "kora", "the account");

    await main.invoke("unpair");
    await until(() => kept().includes('"device-token":""'), "the sign-out on the disk");
    await later.kill();
    await desk.endKeyring();
    await desk.openKeyring(); // it still has the first sign-in
    const { main: last } = await restart(t, desk);
    await last.see("valid for");
    assert.equal((await last.invoke("app_state")).paired, false);
});

test("a sign-in lasts though the keyring's question stays open until the PC goes off", async (t) => {
    const { desk, pexlo } = await signInWithKeyring(t, true, (desk) => desk.lockKeyring());
    await desk.keyringAsks();
    await pexlo.kill();
    await desk.lockKeyring();
    const { main } = await restart(t, desk);
    await until(async () => (await main.invoke("app_state")).profile?.username === "mira", "the account");
});

test("the program ends at once though the keyring's question stays open", async (t) => {
    const { desk, pexlo } = await signInWithKeyring(t, true);
    await pexlo.stop();
    await desk.lockKeyring();
    const { pexlo: asking, main } = await restart(t, desk);
    await desk.keyringAsks();
    await main.see("valid for");
    await asking.stop();
    assert.doesNotMatch(asking.log(), /work still went on/);
});

test("encryption does not wait for the keyring's answer, and each account ends with its own keys", async (t) => {
    const { desk, pexlo, main } = await signInWithKeyring(t, true, (desk) => desk.lockKeyring(), "yuki");
    t.after(() => pexlo.kill());
    const ready = (main) => until(async () => (await main.invoke("e2e_status")).state === "ready", "the keys");
    await desk.answerKeyring(); // it asks again, for the keys
    await ready(main);
    await main.invoke("unpair");
    await pexlo.signIn("femi");
    await ready(main);
    const { key } = await main.invoke("e2e_recovery_key");
    await desk.answerKeyring("secret");
    const kept = () => readFileSync(join(desk.folder, "mira/data/net.pexlo.desktop/secrets.json"), "utf8");
    await until(() => kept() === "{}", "the keyring to have taken everything");
    await pexlo.kill();
    const { main: last } = await restart(t, desk);
    await ready(last);
    assert.equal((await last.invoke("e2e_recovery_key")).key, key);
});
