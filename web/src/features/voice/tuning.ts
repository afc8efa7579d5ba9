// How voices are sent and played, by the voice settings.

import { watch } from "vue";
import { devicesOf, readDevices } from "@/prefs/devices";
import { voiceSettings } from "./settings";

const BITS_A_SECOND = { normal: 48_000, high: 96_000, studio: 128_000 };
const BUFFERED_MILLISECONDS = { fast: null, balanced: 60, steady: 160 };
/** The engine keeps a stream for five seconds after its last sound. */
export const STREAM_IS_KEPT = 6000;

/** Runs `tune` now and after every change of the settings, until the returned function is called. */
export function onTuning(tune: () => void): () => void {
    // The chosen speakers may be plugged in only now. By their values: tuning looks for them, and finds the same ones.
    return watch(
        () => JSON.stringify([voiceSettings, speakers()]),
        () => tune(),
        { immediate: true },
    );
}

const speakers = () => devicesOf("audiooutput").get(voiceSettings.outputDevice) ?? "";

let pulledOut = { id: "", at: 0 };
watch(speakers, (id, before) => {
    if (!id && voiceSettings.outputDevice) pulledOut = { id: before, at: performance.now() };
});

export async function tuneSender(sender: RTCRtpSender) {
    const parameters = sender.getParameters();
    for (const encoding of parameters.encodings ?? [])
        Object.assign(encoding, { maxBitrate: BITS_A_SECOND[voiceSettings.quality], priority: "high", networkPriority: "high" });
    // Refused while the connection is being negotiated or is closed.
    await sender.setParameters(parameters).catch(() => {});
}

export function tuneReceiver(receiver: RTCRtpReceiver) {
    const target = BUFFERED_MILLISECONDS[voiceSettings.delay];
    // Older engines know it by the second name only.
    Object.assign(receiver, { jitterBufferTarget: target, playoutDelayHint: target && target / 1000 });
}

/** The volume of an element that plays a voice. */
export function playedAt(own = 1) {
    return Math.min(1, Math.max(0, (own * voiceSettings.outputVolume) / 100));
}

/** Speakers that are not plugged in leave it with the system's own. */
export async function applySink(element: HTMLMediaElement) {
    if (voiceSettings.outputDevice) await readDevices();
    let id = speakers();
    // The system has moved their stream to other speakers, where it would go on if they were used again at once.
    const early = id === pulledOut.id ? pulledOut.at + STREAM_IS_KEPT - performance.now() : 0;
    if (id && early > 0) {
        setTimeout(applySink, early, element);
        id = "";
    }
    if (element.sinkId === id) return;
    await element
        .setSinkId(id)
        .catch(() => element.setSinkId(""))
        .catch(() => {});
}
