// People who call each other: each has a Pexlo, a desk, speakers and a microphone of their own.

import { mkdirSync } from "node:fs";
import { join } from "node:path";

import { startChatter } from "./chatters.mjs";
import { laySamplePc, openDesk, until } from "./driver.mjs";

// A steady tone is what suppressors and gates exist to remove.
export const plainVoice = { noise: "off", echoCancellation: false, autoGain: false, gate: "manual", gateDb: -50 };

/** With `games` the PC is the sample PC; `modules` and `data` are the driver's, the other options are the desk's. */
export async function seat(service, username, { games, modules, data, ...options } = {}) {
    const desk = await openDesk({ sound: true, size: "1280x720", ...options });
    const pc = join(desk.folder, "pc");
    mkdirSync(pc);
    if (games) laySamplePc(pc);
    const pexlo = await startChatter(service, username, { desk, pc, modules, data }).catch(async (failure) => {
        await desk.close();
        throw failure;
    });
    const { main } = pexlo;

    const streams = async (kind) => (await desk.run("pactl", ["list", kind])).split(/\n\n/).filter(Boolean);
    const person = {
        username,
        desk,
        pexlo,
        main,
        setVoice: (voice) => main.evaluate((text) => localStorage.setItem("pexlo.voice", text), JSON.stringify(voice)),
        call: (other) => main.invoke("call_open", { username: other.username, mode: "voice" }),
        windowWith: (other) => pexlo.window(`call-${other.username}`),
        answer: async (button = "Answer") => press(await pexlo.window("call-toast"), button),
        /** Into the microphone, until the desk is closed; `into` names another sink than its room. */
        hum: (hertz, into = "room") =>
            desk.spawn("ffmpeg", [
                "-re",
                "-f",
                "lavfi",
                "-i",
                `sine=${hertz}`,
                "-f",
                "pulse",
                "-buffer_duration",
                "200",
                "-device",
                into,
                "hum",
            ]),
        hears: (hertz) => until(async () => (await loudness(desk, hertz)) > 0.02, `${username} to hear ${hertz} Hz`),
        hearsNo: (hertz) => until(async () => (await loudness(desk, hertz)) < 0.001, `${hertz} Hz to end for ${username}`),
        /** One of them in the same half second: a busy machine lets nothing through for as long. */
        hearsOnly: (hertz, other) =>
            until(async () => {
                const sound = await record(desk);
                return loudnessIn(sound, hertz) > 0.02 && loudnessIn(sound, other) < 0.001;
            }, `${username} to hear ${hertz} Hz and no ${other} Hz`),
        /** For most of half a second: what a busy machine chops passes a suppressor for a moment, as a voice would. */
        hearsMostlyNo: (hertz) =>
            until(async () => (await loudness(desk, hertz, 0.5)) < 0.001, `${hertz} Hz to fade for ${username}`),
        /** No window of a call, no tone of the program's, no open microphone. */
        isLeftInPeace: () =>
            until(
                async () =>
                    !(await pexlo.windows()).some((label) => label.startsWith("call-")) &&
                    !(await streams("sink-inputs")).some((stream) => stream.includes(`process.id = "${pexlo.pid}"`)) &&
                    !(await streams("source-outputs")).some((stream) => stream.includes("application.process.id")),
                `${username} to be left in peace`,
            ),
        /** Fills the screen; gives its window. */
        async play(name) {
            const [file] = (await desk.run("find", [pc, "-name", `${name}.exe`])).split("\n");
            desk.spawn(file, ["full"]);
            // A game counts only while somebody is there, and the desk knows nothing of the driver's clicks.
            await desk.run("xdotool", ["key", "Shift_R"]);
            await until(async () => (await main.invoke("app_state")).playing, "the game");
            return until(async () => (await desk.run("xdotool", ["search", "--name", `^${name}$`]).catch(() => "")).trim());
        },
        async leave() {
            await pexlo.stop().finally(desk.close);
        },
    };
    await person.setVoice(plainVoice);
    return person;
}

/** A button whose window may be gone before the click has been confirmed. */
export async function press(window, text) {
    const button = await window.page.waitForSelector(`button::-p-text(${text})`, { timeout: 0 });
    await button.evaluate((element) => void setTimeout(() => element.click()));
}

export async function connect(caller, callee) {
    await caller.call(callee);
    await callee.answer();
    const windows = [await caller.windowWith(callee), await callee.windowWith(caller)];
    for (const window of windows) await window.see("Voice Connected");
    return windows;
}

const loudness = async (desk, hertz, share) => loudnessIn(await record(desk), hertz, share);

const rate = 16_000;

/** The next half second of the speakers. */
function record(desk) {
    const recorder = `parec -d speakers.monitor --format=s16le --channels=1 --rate=${rate} --latency-msec=20 | head -c ${rate}`;
    return desk.run("sh", ["-c", recorder], { encoding: "buffer" });
}

// How strongly a pitch comes out of them: what this share of its fiftieths stays within.
function loudnessIn(sound, hertz, share = 1) {
    const span = 320;
    const levels = [];
    for (let from = 0; from + span <= sound.length / 2; from += span) {
        let [along, across] = [0, 0];
        for (let i = 0; i < span; i++) {
            const sample = (sound.readInt16LE(2 * (from + i)) / 32768) * Math.sin((Math.PI * i) / span) ** 2;
            along += sample * Math.cos((2 * Math.PI * hertz * i) / rate);
            across += sample * Math.sin((2 * Math.PI * hertz * i) / rate);
        }
        levels.push((4 * Math.hypot(along, across)) / span);
    }
    return levels.sort((a, b) => a - b)[Math.ceil(share * levels.length) - 1] ?? 0;
}
