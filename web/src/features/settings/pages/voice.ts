// What the others hear and see of the user in a call or a voice channel, and what the user hears.

import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { monitoring } from "../../voice/microphone";
import { NOISE_NAMES, VOICE, voiceSettings } from "../../voice/settings";
import { settingsOf, type SettingsSection } from "../setting";

const voice = settingsOf(VOICE, () => voiceSettings);
const cameraSettings = settingsOf(PREFS.camera, () => prefs.camera);

export const microphone: SettingsSection = {
    title: "Microphone",
    settings: [
        { label: "Device", slot: "device", needs: "sound" },
        { label: "Try it", slot: "test", about: "Speak, and see whether it arrives." },
        {
            label: "Hear myself",
            about: "As the others do, while you try it. Best with headphones.",
            control: { kind: "switch" },
            value: monitoring,
        },
        voice.slider("monitorVolume", "How loud I hear myself", { step: 5, unit: " %", idle: () => !monitoring.value }),
        voice.slider("inputVolume", "Volume", { step: 5, unit: " %" }),
        voice.toggle("pushToTalk", "Push-to-talk", { about: "You are heard only while you hold its key." }),
    ],
};

export const processing: SettingsSection = {
    title: "What the others hear",
    settings: [
        voice.choice("noise", "Noise", NOISE_NAMES, { about: "Fans, keys and streets stay out." }),
        voice.choice("gate", "Between words", [
            ["auto", "Silent by itself"],
            ["manual", "Silent below a loudness"],
            ["off", "Always open"],
        ]),
        voice.slider("gateDb", "Open from", { unit: " dB", idle: () => voiceSettings.gate !== "manual" }),
        voice.toggle("echoCancellation", "Remove the echo of my speakers"),
        voice.toggle("autoGain", "Keep my voice equally loud"),
        voice.toggle("lowCut", "Cut rumble", { about: "Bumps on the desk and deep hum." }),
        voice.choice("quality", "Quality", [
            ["normal", "Normal"],
            ["high", "High"],
            ["studio", "Studio"],
        ]),
    ],
};

export const speakers: SettingsSection = {
    title: "Speakers",
    settings: [
        { label: "Device", slot: "device" },
        voice.slider("outputVolume", "Volume", { step: 5, unit: " %" }),
        voice.choice(
            "delay",
            "Voices arrive",
            [
                ["fast", "At once"],
                ["balanced", "Evenly"],
                ["steady", "Without gaps"],
            ],
            { about: "On a shaky connection a little delay fills the gaps." },
        ),
    ],
};

export const camera: SettingsSection = {
    settings: [
        { label: "Camera", slot: "device" },
        cameraSettings.choice("size", "Picture", [
            ["sd", "Small"],
            ["hd", "HD"],
            ["fhd", "Full HD"],
        ]),
        cameraSettings.choice("fps", "Frames a second", [
            [15, "15"],
            [24, "24"],
            [30, "30"],
            [60, "60"],
        ]),
        cameraSettings.toggle("mirror", "Mirror my own picture", { about: "The others see you as you are." }),
        cameraSettings.toggle("startOff", "Join with the camera off", { about: "In a server’s voice channel." }),
    ],
};
