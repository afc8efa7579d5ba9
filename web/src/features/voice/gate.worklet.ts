import { VoiceGate } from "./gate";

declare const sampleRate: number;
declare class AudioWorkletProcessor {
    readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

registerProcessor(
    "pexlo-voice-gate",
    class extends AudioWorkletProcessor {
        private readonly gate = new VoiceGate(sampleRate, (report) => this.port.postMessage(report));
        private readonly silence = new Float32Array(128);

        constructor() {
            super();
            this.port.onmessage = ({ data }) => this.gate.set(data);
        }

        process(inputs: Float32Array[][], outputs: Float32Array[][]) {
            const output = outputs[0]?.[0];
            if (output) this.gate.process(inputs[0]?.[0] ?? this.silence, inputs[1]?.[0], output);
            return true;
        }
    },
);
