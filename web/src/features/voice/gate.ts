// Lets the microphone through only while somebody speaks. A voice is told from a keystroke by how long it lasts, so the
// sound comes out a little late: the first syllable stays whole. Runs on the audio thread and allocates nothing there.

const BLOCK = 128;
const LOWEST_THRESHOLD = 0.0012;

export type GateMode = "auto" | "manual" | "off";

export interface GateReport {
    level: number;
    open: boolean;
    floor: number;
    threshold: number;
}

/** The levels of the last few blocks, and the room's noise below them. */
class Window {
    floor = 0.002;
    private readonly levels: Float32Array;
    private slot = 0;

    constructor(
        blocks: number,
        private readonly aboveFloor: number,
    ) {
        this.levels = new Float32Array(blocks);
    }

    get threshold() {
        return Math.max(LOWEST_THRESHOLD, this.floor * this.aboveFloor);
    }

    add(level: number) {
        this.levels[this.slot] = level;
        this.slot = (this.slot + 1) % this.levels.length;
    }

    hearsVoice(threshold: number) {
        return this.isAbove(threshold, 0.7);
    }

    stillHears(threshold: number) {
        return this.isAbove(0.7 * threshold, 0.5);
    }

    /** Down at once, up over about a second. Between two keystrokes the room is heard, so typing does not raise it. */
    followRoom() {
        let quietest = Infinity;
        for (let at = 0; at < this.levels.length; at++) quietest = Math.min(quietest, this.levels[at]!);
        const floor = this.floor + (quietest - this.floor) * (quietest < this.floor ? 0.1 : 0.003);
        this.floor = Math.min(0.05, Math.max(0.0003, floor));
    }

    private isAbove(threshold: number, share: number) {
        let count = 0;
        for (let at = 0; at < this.levels.length; at++) if (this.levels[at]! > threshold) count++;
        return count >= Math.ceil(share * this.levels.length);
    }
}

export class VoiceGate {
    private mode: GateMode = "auto";
    private manualThreshold = 0.003;
    private readonly clean: Window;
    private readonly raw: Window;
    private readonly delayed: Float32Array;
    private delayAt = 0;
    private level = 0;
    private open = false;
    private gain = 0;
    private lowest = 0;
    // In samples.
    private now = 0;
    private closeAt = 0;
    private openSince = 0;
    private reportedAt = 0;

    constructor(
        private readonly rate: number,
        private readonly report: (report: GateReport) => void,
    ) {
        const blocks = Math.max(4, Math.round((rate * 0.032) / BLOCK));
        this.clean = new Window(blocks, 3.2);
        this.raw = new Window(blocks, 2.5);
        this.delayed = new Float32Array(Math.round(rate * 0.036));
    }

    set({ mode, manualDb }: { mode?: unknown; manualDb?: unknown }) {
        if (mode === "auto" || mode === "manual" || mode === "off") this.mode = mode;
        if (typeof manualDb === "number" && !Number.isNaN(manualDb))
            this.manualThreshold = 10 ** (Math.min(0, Math.max(-100, manualDb)) / 20);
    }

    /** `raw` is the microphone before the noise suppressor, whose leftovers alone must not open the gate. */
    process(input: Float32Array, raw: Float32Array | undefined, output: Float32Array) {
        const level = rootMeanSquare(input);
        this.level = level > this.level ? level : this.level * 0.9 + level * 0.1;
        this.now += input.length;
        this.clean.add(level);
        if (raw) this.raw.add(rootMeanSquare(raw));

        if (this.open) this.whileOpen(raw !== undefined);
        else this.whileClosed(raw !== undefined);
        this.pass(input, output);

        if (this.now - this.reportedAt < this.rate * 0.045) return;
        this.reportedAt = this.now;
        this.report({ level: Math.min(1, this.level), open: this.open, floor: this.clean.floor, threshold: this.threshold });
    }

    private get threshold() {
        return this.mode === "manual" ? this.manualThreshold : this.clean.threshold;
    }

    private whileClosed(withRaw: boolean) {
        this.open = this.clean.hearsVoice(this.threshold) && (!withRaw || this.raw.hearsVoice(this.raw.threshold));
        if (withRaw) this.raw.followRoom();
        if (this.open) {
            this.hold();
            this.watchAnew();
        } else if (this.mode !== "manual") {
            this.clean.followRoom();
        }
    }

    private whileOpen(withRaw: boolean) {
        this.lowest = Math.min(this.lowest, this.level);
        if (this.clean.stillHears(this.threshold) && (!withRaw || this.raw.stillHears(this.raw.threshold))) this.hold();
        else if (this.now >= this.closeAt) this.open = false;

        if (this.mode === "manual" || this.now - this.openSince <= this.rate * 12) return;
        // Nobody speaks that long without a breath: the room has become louder.
        if (this.lowest > 0.9 * this.threshold) {
            this.clean.floor = Math.min(0.05, this.lowest / 2.2);
            this.open = false;
        }
        this.watchAnew();
    }

    private hold() {
        this.closeAt = this.now + Math.round(this.rate * 0.28);
    }

    private watchAnew() {
        this.openSince = this.now;
        this.lowest = this.level;
    }

    private pass(input: Float32Array, output: Float32Array) {
        const step = this.open ? 1 / (this.rate * 0.002) : -1 / (this.rate * 0.012);
        for (let at = 0; at < input.length; at++) {
            const late = this.delayed[this.delayAt]!;
            this.delayed[this.delayAt] = input[at]!;
            this.delayAt = (this.delayAt + 1) % this.delayed.length;
            this.gain = Math.min(1, Math.max(0, this.gain + step));
            output[at] = softLimit(this.mode === "off" ? input[at]! : late * this.gain);
        }
    }
}

export function rootMeanSquare(samples: Float32Array) {
    let sum = 0;
    for (let at = 0; at < samples.length; at++) sum += samples[at]! * samples[at]!;
    return Math.sqrt(sum / samples.length);
}

function softLimit(sample: number) {
    const size = Math.abs(sample);
    return size > 0.9 ? Math.sign(sample) * (0.9 + 0.1 * Math.tanh((size - 0.9) / 0.1)) : sample;
}
