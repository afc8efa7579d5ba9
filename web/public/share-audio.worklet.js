// Makes a steady stream of a share's sound, which comes in pieces: 16-bit samples, left and right in turn.

const START = Math.round(sampleRate * 0.1); // a piece that is this late is not heard to be
const LIMIT = Math.round(sampleRate * 0.4);
const KEEP = Math.round(sampleRate * 0.2);

class ShareSound extends AudioWorkletProcessor {
    size = Math.round(sampleRate);
    rings = [new Float32Array(this.size), new Float32Array(this.size)];
    written = 0;
    filled = 0;
    playing = false;

    constructor() {
        super();
        this.port.onmessage = ({ data }) => this.add(data.pcm);
    }

    add(pcm) {
        const samples = new DataView(pcm);
        const frames = Math.floor(pcm.byteLength / 4);
        for (let i = 0; i < frames; i++) {
            this.rings[0][this.written] = samples.getInt16(i * 4, true) / 32768;
            this.rings[1][this.written] = samples.getInt16(i * 4 + 2, true) / 32768;
            this.written = (this.written + 1) % this.size;
        }
        this.filled += frames;
        if (this.filled > LIMIT) this.filled = KEEP;
    }

    process(_, [output]) {
        this.playing ||= this.filled >= START;
        const frames = this.playing ? Math.min(this.filled, output[0].length) : 0;
        const from = this.written + this.size - this.filled;
        output.forEach((channel, side) => {
            for (let i = 0; i < frames; i++) channel[i] = this.rings[side][(from + i) % this.size];
            channel.fill(0, frames);
        });
        this.filled -= frames;
        this.playing &&= this.filled > 0;
        return true;
    }
}

registerProcessor("pexlo-share-sound", ShareSound);
