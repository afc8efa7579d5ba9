// RNNoise, which leaves of a microphone only the voice.

import plainModel from "@sapphi-red/web-noise-suppressor/rnnoise.wasm?url";
import fastModel from "@sapphi-red/web-noise-suppressor/rnnoise_simd.wasm?url";
import worklet from "@sapphi-red/web-noise-suppressor/rnnoiseWorklet.js?url";
import { levelOf } from "./levels";

export interface Suppressor {
    output: AudioNode;
    remove(): void;
}

/** `failed` is called when it breaks down or swallows everything. */
export async function addSuppressor(input: AudioNode, failed: () => void): Promise<Suppressor> {
    const context = input.context as AudioContext;
    const [{ RnnoiseWorkletNode }, wasmBinary] = await Promise.all([
        import("@sapphi-red/web-noise-suppressor"),
        read(fastModel).then((fast) => (WebAssembly.validate(fast) ? fast : read(plainModel))),
        context.audioWorklet.addModule(worklet),
    ]);
    const node = new RnnoiseWorkletNode(context, { maxChannels: 1, wasmBinary });
    node.onprocessorerror = failed;
    input.connect(node);

    const [before, after] = [levelOf(input), levelOf(node)];
    let silentChecks = 0;
    const checking = setInterval(() => {
        silentChecks = before() > 0.004 && after() < 1e-8 ? silentChecks + 1 : 0;
        if (silentChecks >= 5) failed();
    }, 500);

    return {
        output: node,
        remove() {
            clearInterval(checking);
            input.disconnect(node);
            node.disconnect();
            node.port.postMessage("destroy");
        },
    };
}

// The program's page scheme does not know fetch.
function read(address: string) {
    return new Promise<ArrayBuffer>((resolve, reject) => {
        const request = new XMLHttpRequest();
        request.open("GET", address);
        request.responseType = "arraybuffer";
        request.onloadend = () => (request.response?.byteLength ? resolve(request.response) : reject(new Error(address)));
        request.send();
    });
}
