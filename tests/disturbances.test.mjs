// One PC is in a call, records, installs a game and is watched on a TV, all at once. Then the service goes away, the
// account leaves, the program is killed.

import assert from "node:assert/strict";
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { connect, seat } from "./callers.mjs";
import { encodersOf, isAlive } from "./clips/studio.mjs";
import { until } from "./driver.mjs";
import { startBrowser } from "./link/watching.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-disturbances-"));
const data = join(folder, "service");
const [APP, PIECE, HUM] = ["lanterntram", "GET S/pieces/{id}", 1500];
let service, pc, kora, pexlo, main, browser, tv, korasCall;

before(async () => {
    service = await startService({ data });
    [pc, kora] = await Promise.all([seat(service, "mira", { modules: ["clips"], size: "960x600" }), seat(service, "kora")]);
    ({ pexlo, main } = pc);
    browser = await startBrowser(kora.desk);
    tv = await browser.newPage();
    pc.hum(HUM);
    await main.invoke("link_set_prefs", { quality: "low" });
    await main.invoke("clips_recorder_settings", { settings: { enabled: true, fps: 30, seconds: 10, mic: true } });
});
after(async () => {
    await browser?.close();
    await Promise.all([pc?.leave(), kora?.leave()]);
    await service?.stop();
    rmSync(folder, { recursive: true, force: true });
});

async function getBusy(username) {
    [, korasCall] = await connect({ ...pc, username }, kora);
    await until(() => service.peer.requests("PUT A/app/link/host").some(({ by, status }) => by === username && status));
    await tv.goto(`${service.origin}/watch?as=${username}`);
    await Promise.all([kora.hears(HUM), tvGoesOn(), recordingGoesOn(), beginToInstall()]);
}

// One piece does not come.
async function beginToInstall() {
    await main.invoke("shop_claim", { app: APP });
    service.peer.push({ type: "build", app: APP, exe: "run", files: { run: randomBytes(2 << 20) } });
    const earlier = service.peer.requests(PIECE).length;
    service.peer.script({ on: PIECE, delay: 600_000 });
    await main.invoke("shop_install", { app: APP });
    await until(() => service.peer.requests(PIECE).length > earlier, "the download");
}

async function tvGoesOn() {
    const pictures = () => tv.$eval("video", (video) => video.getVideoPlaybackQuality().totalVideoFrames);
    const earlier = await pictures();
    await until(async () => (await pictures()) > earlier + 3, "pictures on the TV");
}

const recordingGoesOn = () => until(async () => (await main.invoke("clips_recorder_state")).buffered >= 2, "the recording");
const installationEnds = () => until(async () => !(await main.invoke("shop_installing")), "the installation to end");

/** What Pexlo holds of the PC, but for the driver's own port. */
async function held() {
    const sockets = (await pc.desk.run("ss", ["--listening", "--numeric", "--tcp", "--udp", "--processes"])).split("\n");
    const captures = (await pc.desk.run("pactl", ["list", "source-outputs"])).match(/application\.name = .*/g);
    return {
        encoders: await encodersOf(pexlo.pid),
        ports: sockets.filter((line) => line.includes(`pid=${pexlo.pid},`) && !line.includes(`:${pexlo.port} `)),
        captures: captures ?? [],
    };
}

async function nothingIsHeld() {
    let left;
    const isFree = async () => Object.values((left = await held())).every((kind) => kind.length === 0);
    await until(isFree, "Pexlo to let go").catch((failure) => assert.fail(`${failure} ${JSON.stringify(left)}`));
}

test("without the service only the installation waits until it is stopped, and nobody is signed out", async () => {
    await getBusy("mira");
    await service.stop();
    try {
        await assert.rejects(main.invoke("unpair"), /^offline$/);
        await main.invoke("clips_clip_now");
        await Promise.all([kora.hears(HUM), tvGoesOn()]);
        assert.equal(await main.invoke("shop_installing"), APP);
        await main.invoke("shop_stop");
        await installationEnds();
    } finally {
        Object.assign(service, await startService({ data, port: Number(new URL(service.origin).port) }));
    }
});

test("signing out hangs up, and leaves no encoder, microphone, port or chat", async () => {
    await beginToInstall();
    await (await pexlo.chatWith("kora")).see("Marrowdeep tonight?");
    for (const [kind, things] of Object.entries(await held())) assert.notDeepEqual(things, [], kind);

    await main.invoke("unpair");
    const told = (name) => service.peer.requests(name).map(({ by, body }) => `${by} ${body.kind ?? body.outcome}`);
    assert.ok(told("POST A/app/calls/signal").includes("mira hangup"));
    assert.deepEqual(told("POST A/app/calls/record"), ["mira ended"]);
    await Promise.all([nothingIsHeld(), installationEnds()]);
    await until(async () => !(await pexlo.windows()).some((label) => /^(chat|call)-/.test(label)), "her windows to close");
    assert.ok(!(await main.evaluate(() => JSON.stringify(localStorage))).includes("Marrowdeep"));
    assert.equal((await main.invoke("clips_list")).length, 1, "clips belong to the PC");
});

test("all of it works for the next account, and nothing of it outlives kill -9", async () => {
    // Kora is busy until her line is back and brings the hang-up.
    await korasCall.invoke("window_control", { action: "close" }).catch(() => {});
    await kora.isLeftInPeace();
    await pexlo.signIn("oskar");
    for (const username of ["oskar", "kora"])
        await until(() => service.peer.requests("GET A/app/messages/poll").some(({ by }) => by === username), username);
    await getBusy("oskar");

    const family = async (pid) => {
        const children = (await pc.desk.run("pgrep", ["-P", pid]).catch(() => "")).split("\n").filter(Boolean);
        return [pid, ...(await Promise.all(children.map(family))).flat()];
    };
    const processes = await family(String(pexlo.pid));
    await pexlo.kill();
    await until(() => !processes.some(isAlive), "every child to end");
    await nothingIsHeld();
});
