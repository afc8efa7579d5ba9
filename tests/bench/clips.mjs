// Recording, saving and exporting beside bare ffmpeg doing the same, listing beside find, and how true to the moment a clip is.

import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { clockIn, discord, encodersOf, ffmpeg, ffprobe, game, latenessIn, openStudio, run } from "../clips/studio.mjs";
import { processorTime } from "../usage.mjs";
import { until } from "../waiting.mjs";

export const measure = async () => [
    ...(await inStudio("320x180", listing)),
    ...(await inStudio("640x360", saving)),
    ...(await inStudio("1920x1080", recording)),
    ...(await inStudio("1920x1080", besideABusyGame)),
];

async function inStudio(size, measuring) {
    const studio = await openStudio({ size, shows: "scenery" });
    return measuring(studio).finally(studio.close);
}

const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];

function ratio(name, own, bare, limit, unit = "ms") {
    return { name, value: own / bare, unit: "times", limit, note: `${Math.round(own)} and ${Math.round(bare)} ${unit}` };
}

async function timed(work) {
    const began = performance.now();
    await work();
    return performance.now() - began;
}

// Until the page holds the rows. clip_library_bench.cpp measures the part of it that ends with their text.
async function listing({ main, state }) {
    const { folder } = await state();
    for (let game = 0; game < 50; game++) {
        mkdirSync(join(folder, `Game ${game}`), { recursive: true });
        for (let i = 0; i < 600; i++) writeFileSync(join(folder, `Game ${game}`, `Pexlo 2026-12-26 ${i}.mp4`), "");
    }
    const [own, bare] = [[], []];
    for (let round = 0; round < 7; round++) {
        own.push(await timed(() => main.evaluate(() => pexloNative.invoke("clips_list").then((rows) => rows.length))));
        bare.push(await timed(() => run("find", [folder, "-type", "f", "-fprintf", "/dev/null", "%p %s %T@\n"])));
    }
    return [ratio("clips: listing 30,000 files into the page", median(own), median(bare), "3")];
}

// Pexlo and a bare ffmpeg take turns. Only pictures that differ count: dropping some is no saving.
async function recording({ desk, pexlo, record, state, buffered }) {
    const films = join(pexlo.home, "data/net.pexlo.desktop/module-data/clips/recorder/buffer");
    const [own, bare] = [[], []];
    for (let turn = 0; turn < 3; turn++) {
        await record({ enabled: true, fps: 60 });
        await buffered(2);
        const [encoder] = await encodersOf(pexlo.pid);
        const words = readFileSync(`/proc/${encoder}/cmdline`, "utf8").split("\0");
        own.push(await costOfPictures(pexlo.pid, join(films, readdirSync(films)[0])));
        await record({ enabled: false });
        await until(async () => !(await state()).recording, "the end of the recording");

        const folder = join(desk.folder, `bare-${turn}`);
        mkdirSync(folder);
        const recorder = desk.spawn("nice", ["-n5", "ffmpeg", ...inFfmpegsOwnWays(words, desk.display)], { cwd: folder });
        await until(() => readdirSync(folder).length > 1, "the bare recording");
        bare.push(await costOfPictures(recorder.pid, folder));
        recorder.kill();
        await once(recorder, "exit");
    }
    const cost = (turns) => median(turns.map(({ busy, pictures }) => busy / pictures));
    const facts = (turns) => `${cost(turns).toFixed(1)} ms each of ${median(turns.map(({ rate }) => rate)).toFixed()} a second`;
    const [name, note] = ["clips: a recorded picture of 1080p60, processor time", `${facts(own)}; ${facts(bare)}`];
    return [{ name, value: cost(own) / cost(bare), unit: "times", limit: "1", note }];
}

// One that keeps every processor busy.
async function besideABusyGame({ desk, pexlo, record, buffered }) {
    const films = join(pexlo.home, "data/net.pexlo.desktop/module-data/clips/recorder/buffer");
    await record({ enabled: true, fps: 30 });
    await buffered(2);
    const threads = Array.from({ length: availableParallelism() }, () => desk.spawn("sh", ["-c", "while :; do :; done"]));
    const { rate } = await costOfPictures(pexlo.pid, join(films, readdirSync(films)[0]));
    for (const thread of threads) thread.kill();
    const name = "clips: pictures of 1080p30 that differ, beside a busy game";
    return [{ name, value: rate, unit: "a second", limit: "at least 20" }];
}

// Two sounds and the screen, encoded as Pexlo's command line says; but ffmpeg itself listens, and chooses how to convert.
function inFfmpegsOwnWays(words, display) {
    const inputs = `-f pulse -i speakers.monitor -f pulse -i speakers.monitor
        -f x11grab -framerate 60 -video_size 1920x1080 -i ${display} -map 0 -map 1 -map 2 -pix_fmt yuv420p`;
    const coding = words.slice(words.indexOf("-c:a"), words.indexOf("-colorspace"));
    return [...inputs.split(/\s+/), ...coding, ..."-f segment -segment_time 2 -segment_format mpegts %09d.ts".split(" ")];
}

// Over ten seconds, which are five of the pieces into which both cut their film.
async function costOfPictures(pid, folder) {
    const pieces = () => readdirSync(folder).sort();
    const first = pieces().length;
    const begun = (count) => until(() => pieces().length > count, "the next piece");
    await begun(first);
    const before = processorTime(pid);
    await begun(first + 5);
    const busy = processorTime(pid) - before;
    const shown = await Promise.all(
        pieces()
            .slice(first, first + 5)
            .map((piece) => clockIn(join(folder, piece), 60)),
    );
    const pictures = new Set(shown.flat()).size;
    return { busy, pictures, rate: pictures / 10 };
}

async function saving({ desk, pexlo, main, record, buffered, press, fileOf }) {
    await record();
    await buffered(14);
    const buffer = join(pexlo.home, "data/net.pexlo.desktop/module-data/clips/recorder/buffer");
    const [joined, out] = ["joined.mp4", "out.mp4"].map((name) => join(desk.folder, name));
    const copy = ["-map", "0", "-c", "copy", "-movflags", "+faststart"];
    const [own, bare, missing, lateness] = [[], [], [], []];
    let clip, file;
    for (let round = 0; round < 5; round++) {
        const pressed = await press("alt+F8");
        own.push(Date.now() - pressed.pressedAt);
        file = await fileOf((clip = pressed.clip));
        missing.push(pressed.pressedAt - (await clockIn(file)).at(-1));
        lateness.push(...(await latenessIn(file, 0, game)), ...(await latenessIn(file, 1, discord)));
        await wait(1500);
        const film = join(buffer, readdirSync(buffer)[0]);
        const segments = readdirSync(film).map((name) => join(film, name));
        const recent = segments.sort().filter((path) => statSync(path).mtimeMs > Date.now() - 13_000);
        bare.push(
            await timed(async () => {
                await ffmpeg("-fflags", "+discardcorrupt", "-i", `concat:${recent.join("|")}`, ...copy, joined);
                await ffmpeg("-ss", (await ffprobe("-show_format", joined)).format.duration - 10, "-i", joined, ...copy, out);
            }),
        );
    }

    await record({ enabled: false });
    await main.invoke("clips_list");
    const sameExport = `-filter_complex [0:v]format=yuv420p[v];[0:a:0][0:a:1]amix=normalize=0[a] -map [v] -map [a] -c:v libx264
        -preset veryfast -tune zerolatency -b:v 6000k -maxrate 8400k -bufsize 12000k -g 30 -c:a aac -b:a 192k -movflags +faststart`;
    const [ownExports, bareExports] = [[], []];
    for (let round = 0; round < 5; round++) {
        ownExports.push(
            await timed(() => main.invoke("clips_export", { id: clip.id, request: { start: 1, end: 9, target: "save" } })),
        );
        bareExports.push(
            await timed(async () => {
                await ffprobe("-show_format", "-show_streams", file);
                await ffmpeg("-ss", "1", "-t", "8", "-i", file, ...sameExport.split(/\s+/), out);
            }),
        );
    }
    return [
        ratio("clips: from the key to the finished clip", median(own), median(bare), "1.3"),
        ratio("clips: an export", median(ownExports), median(bareExports), "1.1"),
        { name: "clips: the last picture before the key, at worst", value: Math.max(...missing), unit: "ms", limit: "400 ms" },
        { name: "clips: sound before its picture, at worst", value: -Math.min(...lateness, 0), unit: "ms", limit: "100 ms" },
        { name: "clips: sound after its picture, at worst", value: Math.max(...lateness, 0), unit: "ms", limit: "250 ms" },
    ];
}
