// How the microphone and the voices of others sound.

import { choice, flag, readRecord, text, whole, type Values } from "@/prefs/fields";
import { storedRecord } from "@/prefs/stored";

export const VOICE = {
    /** By name; empty: the system's own device. */
    inputDevice: text(300),
    outputDevice: text(300),
    inputVolume: whole(100, 0, 300),
    noise: choice("strong", "off", "standard"),
    echoCancellation: flag(true),
    autoGain: flag(true),
    lowCut: flag(true),
    gate: choice("auto", "manual", "off"),
    /** From this loudness on a manual gate is open. */
    gateDb: whole(-50, -70, -5),
    quality: choice("high", "normal", "studio"),
    delay: choice("fast", "balanced", "steady"),
    outputVolume: whole(100, 0, 100),
    monitorVolume: whole(100, 0, 100),
    pushToTalk: flag(false),
};

export type VoiceSettings = Values<typeof VOICE>;

export const NOISE_NAMES: [VoiceSettings["noise"], string][] = [
    ["off", "As it is"],
    ["standard", "Less"],
    ["strong", "Only my voice"],
];

export const sanitiseVoice = (value: unknown): VoiceSettings => readRecord(VOICE, value);

export const voiceSettings = storedRecord("pexlo.voice", sanitiseVoice);

/** Back to the defaults; the devices stay, since they are a matter of the desk and not of taste. */
export function resetVoice() {
    const { inputDevice, outputDevice } = voiceSettings;
    Object.assign(voiceSettings, sanitiseVoice(null), { inputDevice, outputDevice });
}
