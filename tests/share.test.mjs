// What the native side hands to a page that shares: pictures, sound, and the end.

import assert from "node:assert/strict";
import { readdirSync, readFileSync } from "node:fs";
import { after, before, test } from "node:test";

import { openDesk, until } from "./driver.mjs";
import { readCard, showCard, strengthOf } from "./share/card.mjs";
import { startSharer } from "./share/sharer.mjs";

let desk, sharer, main, card, cover;

before(async () => {
    desk = await openDesk({ sound: true, size: "960x640" });
    sharer = await startSharer(desk);
    ({ main } = sharer);
    card = await showCard(desk, "Card", { hertz: 440 });
    cover = await showCard(desk, "Cover", { at: [100, 10], size: [240, 400], motion: "still", hertz: 1000 });
});
after(async () => {
    await sharer?.stop();
    await desk?.close();
});

// By ffmpeg, which knows nothing of how they were made.
async function decode(files, width, height, raw) {
    const input = raw
        ? ["-f", "rawvideo", "-pix_fmt", "nv12", "-s", `${width}x${height}`, "-colorspace", "bt709"]
        : ["-f", "mjpeg"];
    const options = { input: Buffer.concat(files), encoding: "buffer" };
    const pixels = await desk.run(
        "ffmpeg",
        ["-v", "error", ...input, "-i", "-", "-f", "rawvideo", "-pix_fmt", "rgba", "-"],
        options,
    );
    assert.equal(pixels.length, files.length * width * height * 4, "their size");
    return files.map((_, i) => pixels.subarray(i * width * height * 4));
}

test("lists screens and windows, and a covered window's thumbnail shows that window", async () => {
    const sources = await main.invoke("share_sources");
    const facts = ({ kind, title, app, width, height, primary }) => [kind, title, app, width, height, primary];
    assert.deepEqual(facts(sources[0]), ["screen", "Screen 1", "", 960, 640, true]);
    assert.deepEqual(facts(sources.find(({ id }) => id === card.id)), ["window", "Card", "card", 480, 320, false]);
    assert.match(sources.find(({ title }) => title === "Pexlo").icon, /^data:image\/png;base64,iVBOR/);
    // On a busy machine the window may not have drawn itself in time.
    await until(async () => {
        const { thumb } = (await main.invoke("share_sources")).find(({ id }) => id === card.id);
        const [pixels] = await decode([Buffer.from(thumb.replace("data:image/jpeg;base64,", ""), "base64")], 324, 216);
        return readCard(pixels, 324, 216, Date.now()).off < 8;
    });
});

for (const raw of [false, true])
    test(`${raw ? "raw" : "JPEG"} pictures show the window alone, in order`, async () => {
        assert.deepEqual(await sharer.start({ id: card.id, raw, encoded: true }), { sound: false, raw, encoded: false });
        await sharer.pictures(10);
        const got = await sharer.pictures(20);
        const pictures = await decode(
            got.map(({ bytes }) => bytes),
            480,
            320,
            raw,
        );
        const seen = pictures.map((pixels, i) => readCard(pixels, 480, 320, got[i].at));
        assert.deepEqual(
            seen.filter(({ off }) => off > 5),
            [],
        );
        const times = seen.map(({ time }) => time);
        assert.deepEqual(
            times,
            [...times].sort((a, b) => a - b),
        );
        assert.ok(times.at(-1) > times[0]);
    });

test("a window's sound is its own, a screen's is everybody's but Pexlo's", async () => {
    await main.evaluate(() => {
        const tone = new OscillatorNode(new AudioContext(), { frequency: 2000 });
        tone.connect(tone.context.destination);
        tone.start();
    });
    await until(async () => (await desk.run("pactl", ["list", "short", "sink-inputs"])).trim().split("\n").length === 3);
    const [screen] = await main.invoke("share_sources");
    for (const [id, wanted] of [
        [card.id, [440]],
        [screen.id, [440, 1000]],
    ]) {
        assert.equal((await sharer.start({ id, withSound: true })).sound, true);
        const heard = await until(async () => {
            const samples = await sharer.sound(24_000);
            const tones = [440, 1000, 2000].filter((hertz) => strengthOf(samples, hertz) > 400);
            return wanted.every((hertz) => tones.includes(hertz)) && tones;
        });
        assert.deepEqual(heard, wanted);
    }
});

const captures = () => readFileSync(`/proc/${sharer.pexlo.pid}/maps`, "utf8").split("pexlo-capture").length - 1;

test("twenty shares, stopped while they start or later, leave nothing behind", async () => {
    const descriptors = () => readdirSync(`/proc/${sharer.pexlo.pid}/fd`).length;
    await main.invoke("share_stop");
    await until(() => captures() === 0);
    const before = descriptors();
    for (let i = 0; i < 10; i++) {
        await sharer.start({ id: card.id, raw: true, withSound: true });
        await sharer.pictures(1);
        await sharer.start({ id: card.id, withSound: true }, { stopAtOnce: true }).catch(() => {});
        await until(() => captures() === 0, "the capture to end");
    }
    await until(() => descriptors() <= before + 2, "descriptors to be closed"); // the engine's own come and go
});

test("a share ends with its window, and with its page", async () => {
    await sharer.start({ id: cover.id });
    const ended = main.next("share:ended");
    await sharer.pictures(1);
    cover.close();
    await ended;
    await assert.rejects(sharer.start({ id: cover.id }), (text) => text === "said:That window is gone. Choose another one.");

    await sharer.start({ id: card.id });
    await sharer.pictures(1);
    await main.page.reload();
    await until(() => captures() === 0, "the capture to end");
});
