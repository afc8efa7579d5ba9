import { expect, test } from "vitest";
import { VoiceGate, type GateReport } from "./gate";

const RATE = 48_000;
type Sound = (seconds: number) => number;

const tone =
    (loudness: number, from = 0, to = Infinity): Sound =>
    (time) =>
        time >= from && time < to ? loudness * Math.cos(2 * Math.PI * 750 * (time - from)) : 0;

/** From when to when something comes out, in milliseconds. */
function run(sound: Sound, seconds: number, settings = {}, raw?: Sound) {
    let report!: GateReport;
    const gate = new VoiceGate(RATE, (last) => (report = last));
    gate.set(settings);
    const out = new Float32Array(Math.ceil((seconds * RATE) / 128) * 128);
    for (let at = 0; at < out.length; at += 128) {
        const block = (of: Sound) => Float32Array.from({ length: 128 }, (_, i) => of((at + i) / RATE));
        gate.process(block(sound), raw && block(raw), out.subarray(at, at + 128));
    }
    const first = out.findIndex(Boolean);
    const last = out.length - [...out].reverse().findIndex(Boolean);
    return { out, report, heard: first < 0 ? null : [first, last].map((sample) => Math.round((sample * 1000) / RATE)) };
}

test("a voice comes through whole and 36 ms late, and the gate closes behind it", () => {
    const { out, heard, report } = run(tone(0.2, 0.5, 1), 1.5);
    expect(heard).toEqual([536, 1036]);
    expect(out[0.536 * RATE]).toBeCloseTo(0.2);
    expect(report.open).toBe(false);
    expect(run(tone(0.2, 0.5, 1), 1.25).report.open).toBe(true);
});

test.each<[string, Sound, object, Sound?]>([
    ["typing", (time) => (time % 0.14 < 0.008 ? tone(0.8)(time) : 0), {}],
    ["what only the suppressor makes up", tone(0.2), {}, () => 0],
    ["a voice below the chosen loudness", tone(0.012), { mode: "manual", manualDb: -40 }],
])("%s stays out", (_, sound, settings, raw) => {
    expect(run(sound, 2, settings, raw).heard).toBeNull();
});

test("a fan that holds the gate open becomes the room after twelve seconds", { timeout: 60_000 }, () => {
    const [, until] = run(tone(0.03), 14).heard!;
    expect(until).toBeGreaterThan(12_000);
    expect(until).toBeLessThan(12_100);
});

test("switched off it passes everything at once, but never beyond full scale", () => {
    const { out } = run((time) => (time ? 1.5 : 0.5), 0.1, { mode: "off" });
    expect(out[0]).toBe(0.5);
    expect(out[1]).toBeGreaterThan(0.99);
    expect(out[1]).toBeLessThanOrEqual(1);
});
