// Puts card.c's window on a desk, and reads pictures and sounds of it.

import { existsSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

import { until } from "../waiting.mjs";

const BARS = [0xc82828, 0x28b43c, 0x3246d2, 0xe6c828];

/** Its `id` is that of the source. */
export async function showCard(desk, title, { at = [0, 0], size = [480, 320], motion = "clock", hertz = 0 } = {}) {
    const program = join(desk.folder, "card");
    const source = fileURLToPath(new URL("card.c", import.meta.url));
    if (!existsSync(program)) await desk.run("cc", ["-O2", "-o", program, source, "-lxcb", "-lm"]);
    const { pid } = desk.spawnSandboxed(program, [title, ...at, ...size, motion, hertz].map(String));
    const find = () => desk.run("xdotool", ["search", "--onlyvisible", "--name", `^${title}$`]).catch(() => "");
    const window = (await until(find, title)).trim();
    await until(async () => (await desk.run("xprop", ["-root", "_NET_CLIENT_LIST"])).includes(Number(window).toString(16)));
    return { id: `w:${window}`, window, close: () => process.kill(-pid) };
}

/** Of red, green, blue and one more byte a pixel: how far the bars are off at most, and the clock's time, if it is near `now`. */
export function readCard(pixels, width, height, now) {
    const at = (x, y, colour) => pixels[(Math.floor(y * height) * width + Math.floor(x * width)) * 4 + colour];
    let off = 0;
    for (const [i, bar] of BARS.entries())
        for (const y of [0.1, 0.4, 0.75])
            for (const colour of [0, 1, 2])
                off = Math.max(off, Math.abs(at((i + 0.5) / 4, y, colour) - ((bar >> (16 - colour * 8)) & 255)));
    let shown = 0;
    for (let bit = 0; bit < 24; bit++) if (at((bit + 0.5) / 24, 0.94, 1) > 127) shown += 2 ** bit;
    return { off, time: now - ((now - shown) % 2 ** 24) };
}

/** The height of one tone in samples at 48 kHz, measured over pieces of 50 ms so that a dropout costs little. */
export function strengthOf(samples, hertz) {
    const strengths = [];
    for (let from = 0; from + 2400 <= samples.length; from += 2400) {
        let [re, im] = [0, 0];
        for (let i = 0; i < 2400; i++) {
            re += samples[from + i] * Math.cos((2 * Math.PI * hertz * i) / 48000);
            im += samples[from + i] * Math.sin((2 * Math.PI * hertz * i) / 48000);
        }
        strengths.push(Math.hypot(re, im) / 1200);
    }
    return strengths.sort((a, b) => a - b)[strengths.length >> 1] ?? 0;
}
