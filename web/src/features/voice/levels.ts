// How loud a voice is, and when it counts as speaking.

import { onScopeDispose, ref, watch } from "vue";
import { rootMeanSquare } from "./gate";

/** A level's place on a meter from -70 dB to 0, as a share of it. */
export const onMeter = (level: number) => (level > 0 ? Math.min(1, Math.max(0, (20 * Math.log10(level) + 70) / 70)) : 0);

/** Gives a function that tells how loud the node is just now. */
export function levelOf(node: AudioNode) {
    const analyser = new AnalyserNode(node.context, { fftSize: 512 });
    node.connect(analyser);
    const samples = new Float32Array(analyser.fftSize);
    return () => {
        analyser.getFloatTimeDomainData(samples);
        return rootMeanSquare(samples);
    };
}

/** It lasts over the gaps between words. */
export function useSpeaking(level: () => number) {
    const speaking = ref(false);
    let ending: ReturnType<typeof setTimeout> | undefined;
    watch(
        () => level() > (speaking.value ? 0.03 : 0.06),
        (loud) => {
            clearTimeout(ending);
            if (loud) speaking.value = true;
            else ending = setTimeout(() => (speaking.value = false), 330);
        },
    );
    onScopeDispose(() => clearTimeout(ending));
    return speaking;
}
