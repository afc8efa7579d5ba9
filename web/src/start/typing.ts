// Typing sounds, made as they are heard: short tones and bursts of noise.

import { prefs, type Prefs } from "@/prefs";

export type KeyKind = "key" | "space" | "enter" | "back";
type Style = Prefs["typing"]["style"];

const MOST_IN_A_SECOND = 22;
const SILENT_FIELDS = ["password", "checkbox", "radio", "range", "button", "submit", "file", "color"];

export function startTypingSounds() {
    const heard: number[] = [];
    addEventListener(
        "keydown",
        (event) => {
            if (!prefs.typing.on || !isTyping(event)) return;
            const kind = keyKind(event.key);
            const now = performance.now();
            while (heard.length && now - heard[0]! >= 1000) heard.shift();
            if (!kind || heard.length >= MOST_IN_A_SECOND) return;
            heard.push(now);
            typingSound(kind, prefs.typing.style, prefs.typing.volume);
        },
        true,
    );
}

export function keyKind(key: string): KeyKind | null {
    if (key === " ") return "space";
    if (key === "Enter") return "enter";
    if (key === "Backspace" || key === "Delete") return "back";
    return [...key].length === 1 ? "key" : null;
}

function isTyping({ ctrlKey, metaKey, altKey, isComposing, target }: KeyboardEvent) {
    if (ctrlKey || metaKey || altKey || isComposing || !(target instanceof HTMLElement)) return false;
    if (target instanceof HTMLInputElement) return !SILENT_FIELDS.includes(target.type);
    return target instanceof HTMLTextAreaElement || target.isContentEditable;
}

interface Desk {
    context: AudioContext;
    master: GainNode;
    noise: AudioBuffer;
}

let desk: Desk | null = null;

export function typingSound(kind: KeyKind, style: Style, volume: number) {
    try {
        desk ??= makeDesk();
        void desk.context.resume().catch(() => {});
        desk.master.gain.value = (0.5 * volume) / 100;
        RECIPES[style](kind, soundsAt(desk, desk.context.currentTime + 0.004));
    } catch {
        // A PC without sound types silently.
    }
}

function makeDesk(): Desk {
    const context = new AudioContext({ latencyHint: "interactive" });
    const master = context.createGain();
    const compressor = new DynamicsCompressorNode(context, { threshold: -18, knee: 20, ratio: 4, attack: 0.002, release: 0.12 });
    master.connect(compressor).connect(context.destination);
    const noise = context.createBuffer(1, Math.ceil(0.3 * context.sampleRate), context.sampleRate);
    const samples = noise.getChannelData(0);
    for (let i = 0; i < samples.length; i++) samples[i] = Math.random() * 2 - 1;
    return { context, master, noise };
}

interface ToneShape {
    after?: number;
    lasts: number;
    gain: number;
    from: number;
    to: number;
}
interface NoiseShape {
    lasts: number;
    gain: number;
    filter: BiquadFilterType;
    at: number;
    q?: number;
}

function soundsAt({ context, master, noise }: Desk, start: number) {
    return {
        tone({ after = 0, lasts, gain, from, to }: ToneShape) {
            const [begin, end] = [start + after, start + after + lasts];
            const oscillator = new OscillatorNode(context, { frequency: from });
            const level = new GainNode(context, { gain: 0.0001 });
            oscillator.frequency.setValueAtTime(from, begin);
            oscillator.frequency.exponentialRampToValueAtTime(Math.max(20, to), end);
            level.gain.setValueAtTime(0.0001, begin);
            level.gain.exponentialRampToValueAtTime(gain, begin + 0.003);
            level.gain.exponentialRampToValueAtTime(0.0001, end);
            oscillator.connect(level).connect(master);
            oscillator.start(begin);
            oscillator.stop(end + 0.02);
        },
        noise({ lasts, gain, filter, at, q = 0.7 }: NoiseShape) {
            const source = new AudioBufferSourceNode(context, { buffer: noise });
            const level = new GainNode(context, { gain });
            level.gain.setValueAtTime(gain, start);
            level.gain.exponentialRampToValueAtTime(0.0001, start + lasts);
            source
                .connect(new BiquadFilterNode(context, { type: filter, frequency: at, Q: q }))
                .connect(level)
                .connect(master);
            source.start(start, Math.random() * 0.15, lasts + 0.02);
        },
    };
}

// No two keys sound quite the same.
const about = (value: number, spread: number) => value * (1 + (Math.random() * 2 - 1) * spread);

const RECIPES: Record<Style, (kind: KeyKind, sounds: ReturnType<typeof soundsAt>) => void> = {
    soft(kind, { tone, noise }) {
        const base = { space: 150, enter: 175, back: 235, key: 205 }[kind];
        const gain = about(kind === "back" ? 0.32 : 0.45, 0.15);
        tone({ lasts: kind === "space" ? 0.075 : 0.055, gain, from: about(base, 0.06), to: base * 0.5 });
        noise({ lasts: 0.03, gain: about(0.22, 0.2), filter: "lowpass", at: about(1400, 0.15) });
    },
    clicky(kind, { tone, noise }) {
        noise({ lasts: 0.012, gain: about(0.5, 0.18), filter: "highpass", at: about(3200, 0.1), q: 0.9 });
        tone({ lasts: 0.02, gain: about(0.12, 0.2), from: about(2600, 0.06), to: 1400 });
        const base = kind === "space" ? 95 : kind === "enter" ? 110 : 135;
        const lasts = kind === "space" ? 0.09 : 0.06;
        tone({ after: 0.004, lasts, gain: about(0.36, 0.15), from: about(base, 0.07), to: base * 0.6 });
    },
    typewriter(kind, { tone, noise }) {
        if (kind === "enter") {
            noise({ lasts: 0.04, gain: 0.6, filter: "bandpass", at: 1500, q: 1 });
            tone({ lasts: 0.1, gain: 0.4, from: 120, to: 70 });
            tone({ after: 0.05, lasts: 1.1, gain: 0.1, from: 2350, to: 2340 });
            tone({ after: 0.05, lasts: 0.8, gain: 0.05, from: 4700, to: 4690 });
            return;
        }
        const space = kind === "space";
        const gain = about(kind === "back" ? 0.45 : 0.62, 0.15);
        noise({ lasts: 0.026, gain, filter: "bandpass", at: about(space ? 900 : 1900, 0.12), q: 1.2 });
        tone({ lasts: 0.14, gain: about(0.07, 0.25), from: about(950, 0.05), to: 930 });
        tone({ lasts: 0.05, gain: about(0.3, 0.15), from: about(space ? 100 : 160, 0.08), to: 80 });
    },
    bubbles(kind, { tone, noise }) {
        const base = about(kind === "space" ? 360 : kind === "back" ? 520 : 440, 0.12);
        tone({ lasts: 0.07, gain: about(0.3, 0.15), from: base, to: base * about(1.9, 0.2) });
        noise({ lasts: 0.012, gain: 0.08, filter: "highpass", at: 4000 });
    },
};
