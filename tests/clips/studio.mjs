// A desk with a running clock and two beeping programs (stage.c) in a room that hums, which only the microphone hears; a
// Pexlo that can record it; and ways to look into what it made.

import { execFile } from "node:child_process";
import { copyFileSync, existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

import { startService } from "../../service/service.mjs";
import { openDesk, startSignedIn, until } from "../driver.mjs";
import { within } from "../waiting.mjs";

export const game = { hertz: 440, phase: 0 };
export const discord = { hertz: 880, phase: 1000 };
const hum = 1400;

export const run = async (file, args) =>
    (await promisify(execFile)(file, args, { encoding: "buffer", maxBuffer: 1 << 28 })).stdout;
export const ffmpeg = (...args) => run("ffmpeg", ["-v", "error", "-nostdin", "-y", ...args]);
export const ffprobe = async (...args) => JSON.parse(await run("ffprobe", ["-v", "error", "-of", "json", ...args]));

export async function openStudio({ size = "640x360", sound = true, shows = "clock", ...options } = {}) {
    const desk = await openDesk({ size, sound });
    const service = await startService();
    let pexlo, main;
    async function close() {
        await pexlo?.stop();
        await service.stop();
        await desk.close();
    }
    try {
        const stage = join(desk.folder, "stage");
        await run("cc", [
            "-O2",
            "-o",
            stage,
            fileURLToPath(new URL("stage.c", import.meta.url)),
            "-lxcb",
            "-lpulse-simple",
            "-lm",
        ]);
        copyFileSync(stage, join(desk.folder, "Discord"));
        desk.spawn(stage, [shows]);
        if (sound) {
            desk.spawn(stage, ["beep", game.hertz, game.phase]);
            desk.spawnSandboxed(join(desk.folder, "Discord"), ["beep", discord.hertz, discord.phase]);
            await desk.run("pactl", ["load-module", "module-sine", "sink=room", `frequency=${hum}`]);
        }
        ({ pexlo, main } = await startSignedIn({ desk, service, as: "mira", modules: ["clips"], ...options }));
        const state = () => main.invoke("clips_recorder_state");
        return {
            desk,
            service,
            pexlo,
            main,
            state,
            close,
            record: (settings) =>
                main.invoke("clips_recorder_settings", {
                    settings: { enabled: true, fps: 30, seconds: 10, sound: false, ...settings },
                }),
            buffered: (seconds) => until(async () => (await state()).buffered >= seconds, `${seconds} recorded seconds`),
            fileOf: async ({ name, game }) => join((await state()).folder, game || "Desktop", name),
            // Asks again while the last one is too recent.
            save: (command) =>
                until(() =>
                    main.invoke(command).catch((why) => (why === "said:That was just done." ? null : Promise.reject(why))),
                ),
            /** Gives the new clip, and when the key went down. */
            async press(key) {
                const saved = main.next("clips:new");
                await state(); // it listens by now
                const pressedAt = Number(await desk.run("xdotool", ["key", key, "exec", "--sync", "date", "+%s%3N"]));
                return { clip: await within(saved, "the clip"), pressedAt };
            },
        };
    } catch (failure) {
        await close();
        throw failure;
    }
}

/** The ids of the ffmpegs that work for a process. */
export async function encodersOf(pid) {
    const found = await run("pgrep", ["-P", String(pid), "-x", "ffmpeg"]).catch(() => "");
    return String(found).split("\n").filter(Boolean).map(Number);
}

export const isAlive = (pid) => existsSync(`/proc/${pid}/exe`);

export function boxesOf(file) {
    const bytes = readFileSync(file);
    const names = [];
    for (let at = 0; at < bytes.length; at += bytes.readUInt32BE(at)) names.push(bytes.toString("latin1", at + 4, at + 8));
    return names;
}

/** The longest step from one packet of a stream to the next, in seconds, for each stream. */
export async function longestSteps(file) {
    const { packets } = await ffprobe("-show_entries", "packet=stream_index,dts_time", file);
    const [last, longest] = [[], []];
    for (const { stream_index: stream, dts_time } of packets) {
        longest[stream] = Math.max(longest[stream] ?? 0, dts_time - (last[stream] ?? dts_time));
        last[stream] = Number(dts_time);
    }
    return longest;
}

/** What the clock shows in each picture, in unix milliseconds. */
export async function clockIn(file, fps = 30) {
    const filters = `crop=256:8:0:4,scale=32:1:flags=area,format=gray,fps=${fps}:start_time=0`;
    const bars = await ffmpeg("-i", file, "-an", "-vf", filters, "-f", "rawvideo", "-");
    const now = Date.now();
    return Array.from({ length: bars.length / 32 }, (_, picture) => {
        const low = bars.subarray(picture * 32, picture * 32 + 32).reduce((sum, bar) => sum * 2 + (bar > 127), 0);
        return now - ((now - low) % 2 ** 32);
    });
}

/** The beeps of a track: where each begins in the file, in seconds, and its pitch. */
export async function beepsIn(file, track) {
    const rate = 8000;
    const resample = `aresample=${rate}:async=1:min_hard_comp=0.005:first_pts=0`;
    const bytes = await ffmpeg("-i", file, "-map", `0:a:${track}`, "-af", resample, "-ac", "1", "-f", "s16le", "-");
    const samples = Array.from({ length: bytes.length / 2 }, (_, i) => bytes.readInt16LE(2 * i));
    const beeps = [];
    let loud = 0; // one that is under way at the start has no beginning
    for (const [i, sample] of samples.entries()) {
        if (Math.abs(sample) < 2000) continue;
        if (i - loud > rate * 0.3 && i + rate * 0.2 < samples.length) {
            const strength = (hertz) =>
                Math.hypot(
                    ...[Math.sin, Math.cos].map((wave) =>
                        samples.slice(i, i + 400).reduce((sum, one, k) => sum + one * wave((2 * Math.PI * hertz * k) / rate), 0),
                    ),
                );
            const [hertz] = [game.hertz, discord.hertz, hum].sort((a, b) => strength(b) - strength(a));
            beeps.push({ at: i / rate, hertz });
        }
        loud = i;
    }
    return beeps;
}

/** By how many milliseconds each beep of a track comes after the picture to which it belongs. */
export async function latenessIn(file, track, { phase }, fps = 30) {
    const clock = await clockIn(file, fps);
    return (await beepsIn(file, track))
        .filter(({ at }) => at * fps < clock.length)
        .map(({ at }) =>
            Math.round(((clock[Math.floor(at * fps)] + (((at * fps) % 1) * 1000) / fps - phase + 1000) % 2000) - 1000),
        );
}
