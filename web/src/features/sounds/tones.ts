// The notes of the interface sounds, and how they are made.

export type SoundId =
    | "mine"
    | "gone"
    | "mute"
    | "unmute"
    | "deafen"
    | "undeafen"
    | "joined"
    | "left"
    | "shareOn"
    | "shareOff"
    | "moved"
    | "kicked"
    | "ping";

/** Frequency in Hz, the one it glides to, start and length in seconds, level. */
type Note = [from: number, to: number | null, start: number, length: number, level: number];

interface Tune {
    notes: Note[];
    /** The low-pass filter opens or closes from one frequency to the other. */
    cutoff: [number, number];
}

export const TUNES: Record<SoundId, Tune> = {
    mute: {
        notes: [
            [659.25, 523.25, 0, 0.16, 0.2],
            [493.88, 392, 0.085, 0.24, 0.17],
        ],
        cutoff: [3400, 1800],
    },
    unmute: {
        notes: [
            [523.25, 587.33, 0, 0.14, 0.17],
            [783.99, 880, 0.08, 0.26, 0.2],
        ],
        cutoff: [1800, 4200],
    },
    deafen: {
        notes: [
            [587.33, 493.88, 0, 0.16, 0.2],
            [440, 349.23, 0.09, 0.2, 0.18],
            [293.66, 220, 0.19, 0.34, 0.18],
        ],
        cutoff: [3200, 520],
    },
    undeafen: {
        notes: [
            [220, 261.63, 0, 0.2, 0.17],
            [349.23, 392, 0.1, 0.2, 0.18],
            [523.25, 587.33, 0.2, 0.34, 0.2],
        ],
        cutoff: [520, 4200],
    },
    joined: {
        notes: [
            [523.25, null, 0, 0.15, 0.15],
            [783.99, null, 0.085, 0.26, 0.17],
        ],
        cutoff: [2600, 4200],
    },
    left: {
        notes: [
            [783.99, null, 0, 0.15, 0.15],
            [523.25, null, 0.085, 0.26, 0.15],
        ],
        cutoff: [4200, 2200],
    },
    mine: {
        notes: [
            [392, null, 0, 0.2, 0.15],
            [523.25, null, 0.075, 0.22, 0.16],
            [659.25, null, 0.15, 0.4, 0.18],
        ],
        cutoff: [2200, 4600],
    },
    gone: {
        notes: [
            [659.25, null, 0, 0.2, 0.15],
            [523.25, null, 0.075, 0.22, 0.15],
            [392, null, 0.15, 0.4, 0.16],
        ],
        cutoff: [4200, 1800],
    },
    ping: {
        notes: [
            [880, null, 0, 0.2, 0.15],
            [1174.66, null, 0.09, 0.32, 0.15],
        ],
        cutoff: [5200, 5200],
    },
    shareOn: {
        notes: [
            [587.33, null, 0, 0.16, 0.15],
            [880, null, 0.08, 0.34, 0.17],
        ],
        cutoff: [2200, 5200],
    },
    shareOff: {
        notes: [
            [880, null, 0, 0.14, 0.14],
            [587.33, null, 0.08, 0.3, 0.14],
        ],
        cutoff: [5000, 2000],
    },
    moved: {
        notes: [
            [523.25, 698.46, 0, 0.18, 0.16],
            [698.46, 523.25, 0.1, 0.3, 0.16],
        ],
        cutoff: [2400, 4200],
    },
    kicked: {
        notes: [
            [392, null, 0, 0.2, 0.17],
            [261.63, 233.08, 0.12, 0.42, 0.19],
        ],
        cutoff: [3000, 700],
    },
};

const PARTIALS = [
    { multiple: 1, gain: 1, detune: 0 },
    { multiple: 2, gain: 0.16, detune: 0 },
    { multiple: 1, gain: 0.5, detune: 6 },
    { multiple: 3, gain: 0.045, detune: 0 },
];
const SILENT = 0.0001; // an exponential ramp cannot start at nothing

/** Plays a tune into the given nodes. */
export function playTune({ notes, cutoff }: Tune, context: AudioContext, outputs: AudioNode[]) {
    const now = context.currentTime + 0.012;
    const whole = Math.max(...notes.map(([, , start, length]) => start + length)) + 0.3;
    const filter = new BiquadFilterNode(context, { type: "lowpass", Q: 0.4, frequency: cutoff[0] });
    filter.frequency.setValueAtTime(cutoff[0], now);
    filter.frequency.exponentialRampToValueAtTime(cutoff[1], now + whole * 0.8);
    for (const output of outputs) filter.connect(output);
    for (const note of notes) playNote(note, now, context, filter);
}

function playNote([from, to, start, length, level]: Note, now: number, context: AudioContext, output: AudioNode) {
    const begin = now + start;
    const end = begin + length;
    const volume = new GainNode(context, { gain: SILENT });
    volume.gain.setValueAtTime(SILENT, begin);
    volume.gain.exponentialRampToValueAtTime(level, begin + 0.018);
    volume.gain.exponentialRampToValueAtTime(0.55 * level, begin + 0.018 + 0.35 * length);
    volume.gain.exponentialRampToValueAtTime(SILENT, Math.max(end, begin + 0.02 + 0.35 * length));
    volume.connect(output);

    for (const { multiple, gain, detune } of PARTIALS) {
        const tone = new OscillatorNode(context, { frequency: from * multiple, detune });
        if (to) {
            tone.frequency.setValueAtTime(from * multiple, begin);
            tone.frequency.exponentialRampToValueAtTime(to * multiple, begin + Math.min(0.09, length));
        }
        tone.connect(new GainNode(context, { gain })).connect(volume);
        tone.start(begin);
        tone.stop(end + 0.1);
    }
}
