// Clips and screenshots, from the encoder's download to a cut copy. The home has a name that would trip a careless
// command line, and no ffmpeg is on the PATH.

import assert from "node:assert/strict";
import { createHash, randomBytes } from "node:crypto";
import {
    existsSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    rmSync,
    statSync,
    symlinkSync,
    writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";

import { encoderArchive } from "../service/downloads/components.mjs";
import {
    beepsIn,
    boxesOf,
    clockIn,
    discord,
    encodersOf,
    ffmpeg,
    ffprobe,
    game,
    isAlive,
    longestSteps,
    openStudio,
} from "./clips/studio.mjs";
import { until } from "./driver.mjs";

const home = mkdtempSync(join(tmpdir(), `it's "50%d"\n|a-`));
const recorderIn = (home) => join(home, "data/net.pexlo.desktop/module-data/clips/recorder");
const list = (folder) => (existsSync(folder) ? readdirSync(folder) : []);
/** What is recorded, in its order. A recorder that begins anew, as on a busy machine, does so in another folder. */
function piecesIn(home) {
    const buffer = join(recorderIn(home), "buffer");
    return list(buffer).flatMap((film) =>
        list(join(buffer, film))
            .sort()
            .map((name) => join(buffer, film, name)),
    );
}
let studio, main, clip, file;

before(async () => ({ main } = studio = await openStudio({ data: home, env: { PATH: "/nowhere" } })));
after(async () => {
    await studio?.close();
    rmSync(home, { recursive: true, force: true });
});

const refusal = (promise) => promise.then(() => assert.fail("It was not refused."), String);
const pitches = async (file, track) => [...new Set((await beepsIn(file, track)).map(({ hertz }) => hertz))].sort();
const listed = async (name) => (await main.invoke("clips_list")).find((one) => one.name === name);

test("the encoder comes from the service, and no other bytes do", async () => {
    const on = "GET A/modules/components/{file}";
    const { installed, downloadBytes } = await studio.state();
    assert.deepEqual([installed, downloadBytes], [false, encoderArchive.length]);
    const otherBytes = Buffer.from(encoderArchive.toString("latin1").replace("exec", "echo"), "latin1");
    for (const [answer, why] of [
        [{ status: 404 }, "said:Install ffmpeg with your system's package manager."],
        [{ body: otherBytes }, "said:That download is not the file this version of Pexlo expects, so it was not used."],
        [{ body: randomBytes(5000) }, "rejected:413"],
    ]) {
        studio.service.peer.script({ on, ...answer });
        assert.equal(await refusal(main.invoke("clips_recorder_install")), why);
        assert.equal((await studio.state()).installed, false);
    }
    await main.invoke("clips_recorder_install");
    await main.invoke("clips_recorder_install");
    assert.deepEqual(readdirSync(recorderIn(home)), ["ffmpeg"]);
    const digest = createHash("sha256").update(encoderArchive).digest("hex");
    assert.equal(readFileSync(join(recorderIn(home), "ffmpeg/component.sha256"), "utf8"), digest);
});

test("the key saves the last seconds without a hole, game and Discord each on a track", async () => {
    await studio.record();
    await studio.buffered(2);
    // What a clip ends with lies in the last piece: it must be on the disk before that is complete.
    const sizes = new Set();
    await until(() => {
        const last = piecesIn(home).at(-1);
        sizes.add(`${last} ${last && statSync(last, { throwIfNoEntry: false })?.size}`);
        return [...sizes].filter((one) => one.startsWith(last)).length > 3;
    }, "the last piece to grow");

    await studio.pexlo.notesStay(30);
    await studio.buffered(12);
    ({ clip } = await studio.press("alt+F8"));
    file = await studio.fileOf(clip);
    assert.deepEqual([clip.kind, Math.round(clip.seconds), clip.size], ["video", 10, statSync(file).size]);
    await (await studio.pexlo.window("clip-toast")).see("10 s · Desktop");

    const { format, streams } = await ffprobe("-show_format", "-show_streams", file);
    assert.ok(Math.abs(format.duration - 10) < 0.2, `${format.duration} seconds`);
    assert.deepEqual(
        streams.map(({ width, tags }) => width ?? tags.handler_name),
        [640, "Game & system sound", "Discord"],
    );
    assert.deepEqual(boxesOf(file).slice(0, 2), ["ftyp", "moov"]);
    const steps = await longestSteps(file);
    assert.deepEqual(
        steps.map((step) => Math.round(step * 1000)),
        [33, 21, 21],
    );
    assert.deepEqual([await pitches(file, 0), await pitches(file, 1)], [[game.hertz], [discord.hertz]]);
});

test("while Discord is off, its voices are nowhere in a clip", async () => {
    const begin = async (discordAudio) => {
        await studio.record({ enabled: false });
        await until(async () => (await studio.state()).buffered === 0, "the old film to go");
        await studio.record({ discordAudio });
    };
    await begin(false);
    await studio.buffered(5);
    const without = await studio.fileOf((await studio.press("alt+F8")).clip);
    const { streams } = await ffprobe("-select_streams", "a", "-show_streams", without);
    assert.deepEqual([streams.length, await pitches(without, 0)], [1, [game.hertz]]);
    await begin(true);
});

test("the page plays a listed clip from its start and from anywhere else, and nothing else", async () => {
    const play = (address, from) =>
        main.evaluate(
            (src, from) =>
                new Promise((resolve) => {
                    const video = Object.assign(document.createElement("video"), { src, muted: true });
                    video.onerror = () => resolve("refused");
                    video.onloadeddata = () => {
                        if (from) video.currentTime = from;
                        void video.play();
                    };
                    video.ontimeupdate = () => video.currentTime > from + 0.1 && (video.pause(), resolve(video.videoWidth));
                }),
            address,
            from,
        );
    assert.equal(await play(`http://pexlo-clip.localhost/${clip.id}`, 0), "refused");
    assert.equal((await listed(clip.name)).id, clip.id);
    const address = await main.invoke("clips_url", { id: clip.id });
    assert.deepEqual([await play(address, 0), await play(address, 7)], [640, 640]);
});

test("players and the clip's thumbnail show the screen's colours", async () => {
    // Without this word, players of a large picture take others than ffmpeg does.
    const { streams } = await ffprobe("-select_streams", "v", "-show_streams", file);
    assert.equal(streams[0].color_space, "bt709");
    const thumbnail = join(studio.desk.folder, "thumbnail.jpg");
    const address = await main.invoke("clips_thumb", { id: clip.id, size: 640 });
    writeFileSync(thumbnail, Buffer.from(address.split(",")[1], "base64"));
    for (const picture of [file, thumbnail]) {
        const place = "crop=2:2:128:24,format=rgb24";
        const [red, green, blue] = await ffmpeg("-i", picture, "-frames:v", 1, "-vf", place, "-f", "rawvideo", "-");
        const off = Math.max(Math.abs(red - 40), Math.abs(green - 180), Math.abs(blue - 60));
        assert.ok(off < 8, `${[red, green, blue]} in ${picture}`);
    }
});

test("a list too long for the page's channel arrives whole", async (t) => {
    const folder = join(dirname(file), "Many");
    mkdirSync(folder);
    t.after(() => rmSync(folder, { recursive: true }));
    const names = Array.from({ length: 2000 }, (_, i) => `"Größe" \\ 🎮 ${i}.png`);
    for (const name of names) writeFileSync(join(folder, name), "");
    const rows = await main.invoke("clips_list");
    assert.deepEqual(new Set(rows.map(({ name }) => name).filter((name) => name.includes("🎮"))), new Set(names));
});

test("a file that has taken another's place plays as itself", async () => {
    const path = join(dirname(file), "again.mp4");
    for (const seconds of [1, 2]) {
        await ffmpeg("-i", file, "-t", seconds, "-an", "-preset", "ultrafast", path);
        const address = await main.invoke("clips_url", { id: (await listed("again.mp4")).id });
        const played = await main.evaluate(
            (src) =>
                new Promise((resolve, reject) => {
                    const video = Object.assign(document.createElement("video"), { src, onerror: reject });
                    video.oncanplaythrough = () => resolve(video.duration);
                    (window.played ??= []).push(video);
                }),
            address,
        );
        assert.equal(Math.round(played), seconds);
    }
});

test("an export holds the chosen seconds, rectangle and tracks", async () => {
    const { tracks } = await main.invoke("clips_editor_open", { id: clip.id });
    assert.deepEqual(
        tracks.map(({ title, file }) => [title, file?.length]),
        [
            ["Game & system sound", 16],
            ["Discord", 16],
        ],
    );

    const mix = [0, 1].map((index) => ({ index, volume: 1, mute: index === 0 }));
    const request = { start: 2.5, end: 7.5, crop: { x: 0, y: 0, width: 301, height: 100 }, tracks: mix, target: "save" };
    const copy = await studio.fileOf(await main.invoke("clips_export", { id: clip.id, request }));
    const { streams } = await ffprobe("-show_streams", copy);
    assert.deepEqual([streams.length, streams[0].width, streams[0].height], [2, 300, 100]);
    const [whole, part] = [await clockIn(file), await clockIn(copy)];
    assert.ok(
        Math.abs(part.length - 150) <= 1 && whole.slice(74, 77).includes(part[0]),
        `${part.length} pictures from ${part[0]}`,
    );
    assert.deepEqual(await pitches(copy, 0), [discord.hertz]);

    const small = await main.invoke("clips_export", { id: clip.id, request: { start: 0, end: 5, target: "discord" } });
    assert.deepEqual(await pitches(await studio.fileOf(small), 0), [game.hertz, discord.hertz]);
    const pasted = await studio.desk.run("xclip", ["-o", "-selection", "clipboard", "-t", "text/uri-list"]);
    assert.equal(decodeURIComponent(pasted.trim()), `file://${await studio.fileOf(small)}`);
});

test("a clip goes to a friend sealed", async () => {
    assert.equal(await refusal(main.invoke("clips_send", { id: clip.id, to: "../kora" })), "rejected:400");
    const { body, files } = await main.invoke("clips_send", { id: clip.id, to: "kora", note: "Look!" });
    assert.deepEqual([body, files.map(({ name, size }) => [name, size])], ["Look!", [[clip.name, clip.size]]]);
});

test("a screenshot never takes another one's name, and a deleted one lies in the trash", async () => {
    // Every name of these minutes is taken, also if the clock is set back a little.
    for (let ahead = -60; ahead < 120; ahead++) {
        const time = new Date(Date.now() + ahead * 1000).toLocaleString("sv").replaceAll(":", "-");
        writeFileSync(join(dirname(file), `Pexlo ${time}.png`), "");
    }
    const shot = await studio.save("clips_screenshot_now");
    assert.match(shot.name, / \(2\)\.png$/);
    const picture = await studio.fileOf(shot);
    assert.deepEqual([readFileSync(picture).readUInt32BE(16), readFileSync(picture).readUInt32BE(20)], [640, 360]);

    await listed(shot.name);
    assert.match(await main.invoke("clips_thumb", { id: shot.id }), /^data:image\/jpeg;base64,\/9j\//);
    await main.invoke("clips_delete", { id: shot.id });
    assert.deepEqual([existsSync(picture), readdirSync(join(home, "data/Trash/files"))], [false, [shot.name]]);
});

test("a video that is empty, cut off or random gets a sentence and leaves nothing", async () => {
    const folder = join(dirname(file), "../Broken");
    mkdirSync(folder);
    // Between two pictures: to ffmpeg, that is only a shorter video.
    const { packets } = await ffprobe("-select_streams", "v", "-show_entries", "packet=pos", file);
    const cut = readFileSync(file).subarray(0, Number(packets[packets.length >> 1].pos));
    const broken = {
        "cut.mp4": [cut, "That video ends too early."],
        "empty.mp4": ["", "That file could not be read."],
        "random.mp4": [randomBytes(50_000), "That file could not be read."],
    };
    for (const [name, [bytes, why]] of Object.entries(broken)) {
        writeFileSync(join(folder, name), bytes);
        const { id } = await listed(name);
        const exported = main.invoke("clips_export", { id, request: { start: 1, end: 9, target: "save" } });
        assert.equal(await refusal(exported), `said:${why}`);
        assert.equal(await refusal(main.invoke("clips_make_playable", { id })), `said:${why}`);
    }
    assert.deepEqual(readdirSync(folder).sort(), Object.keys(broken));
    assert.deepEqual(readdirSync(join(recorderIn(home), "proxies")), []);
});

/** A disk of 4 MB that only its keeper has mounted; others reach it through that process. None where that is not allowed. */
async function smallDisk({ desk }) {
    const place = mkdtempSync(join(desk.folder, "disk-"));
    const script = 'mount -t tmpfs -o size=4m disk "$0" && mkdir "$0/own" && exec sleep infinity';
    const keeper = desk.spawn("unshare", ["--map-root-user", "--mount", "sh", "-c", script, place]);
    const folder = `/proc/${keeper.pid}/root${place}/own`;
    await until(() => existsSync(folder) || keeper.exitCode !== null, "a small disk");
    if (!existsSync(folder)) return null;
    const ballast = join(folder, "../ballast");
    return {
        folder,
        fill: () => assert.throws(() => writeFileSync(ballast, Buffer.alloc(5 << 20), { flag: "a" }), /ENOSPC/),
        free: () => rmSync(ballast),
    };
}

test("a full disk gets a sentence and leaves no half file; with room again the clip is whole", async (t) => {
    const disk = await smallDisk(studio);
    if (!disk) return t.skip("This user may not mount a disk.");
    await listed(clip.name);
    disk.fill();
    await studio.record({ folder: disk.folder });
    assert.equal(await refusal(studio.save("clips_clip_now")), "said:The clip could not be saved: The disk is full.");
    assert.equal(await refusal(studio.save("clips_screenshot_now")), "said:The screen could not be captured: The disk is full.");
    const exported = main.invoke("clips_export", { id: clip.id, request: { start: 1, end: 2, target: "save" } });
    assert.equal(await refusal(exported), "said:The copy could not be made: The disk is full.");
    assert.deepEqual(readdirSync(join(disk.folder, "Desktop")), []);
    disk.free();
    await ffmpeg("-xerror", "-i", await studio.fileOf(await studio.save("clips_clip_now")), "-f", "null", "-");
});

test("the end of the program finishes a clip, ends the recording and takes its pieces along", async () => {
    const [encoder] = await encodersOf(studio.pexlo.pid);
    assert.ok(isAlive(encoder));
    const folder = join((await studio.state()).folder, "Desktop");
    const before = list(folder);
    studio.save("clips_clip_now").catch(() => {}); // the page does not live to hear the answer
    const begun = await until(() => list(folder).find((name) => !before.includes(name)), "the clip to be begun");
    assert.equal(await studio.pexlo.stop(), 0);
    await ffmpeg("-xerror", "-i", join(folder, begun.replace(/\.part$/, "")), "-f", "null", "-");
    assert.deepEqual([isAlive(encoder), readdirSync(recorderIn(home)).sort()], [false, ["ffmpeg", "proxies", "recorder.json"]]);
});

test("without a sound server the tracks are silent; a recording outlasts a full disk, but not kill -9", async (t) => {
    const quiet = await openStudio({ sound: false, shows: "scenery" });
    t.after(quiet.close);
    const disk = await smallDisk(quiet);
    if (disk) {
        mkdirSync(dirname(recorderIn(quiet.pexlo.home)), { recursive: true });
        symlinkSync(disk.folder, recorderIn(quiet.pexlo.home));
        disk.fill();
        // Saving the settings spares the pause before the next try.
        await quiet.record({ mic: true });
        assert.equal(await until(async () => (await quiet.state()).error), "The recording stopped: The disk is full.");
        disk.free();
    }
    await quiet.record({ mic: true });
    // Without its oldest pieces going sooner, the disk would be full by then.
    if (disk) await until(() => piecesIn(quiet.pexlo.home).some((piece) => piece.endsWith("07.ts")), "the eighth piece");
    await quiet.buffered(2);
    const silent = await quiet.fileOf(await quiet.save("clips_clip_now"));
    assert.deepEqual(await Promise.all([0, 1, 2].map((track) => pitches(silent, track))), [[], [], []]);

    const encoder = await until(async () => (await encodersOf(quiet.pexlo.pid))[0], "the encoder");
    // Stopped, it cannot notice by itself that its sound has ended.
    process.kill(encoder, "SIGSTOP");
    await quiet.pexlo.kill();
    await until(() => !isAlive(encoder), "ffmpeg to end");
});
