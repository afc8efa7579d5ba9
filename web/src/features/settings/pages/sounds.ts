// What the program lets the user hear.

import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { SOUND_FIELDS, soundSettings, SOUNDS } from "../../sounds/settings";
import { settingsOf, type SettingsSection } from "../setting";

const channels = settingsOf(SOUND_FIELDS, () => soundSettings);
const typingSettings = settingsOf(PREFS.typing, () => prefs.typing);

export const voiceChannels: SettingsSection = {
    title: "Voice channels",
    settings: [
        channels.choice("pack", "Sounds", [
            ["tones", "Tones"],
            ["speech", "Spoken words"],
        ]),
        channels.slider("volume", "Volume", { step: 5, unit: " %" }),
    ],
};

export const eachSound: SettingsSection = {
    title: "Each sound",
    about: "Put a file of your own in its place: up to 8 seconds and 1 MB.",
    settings: SOUNDS.map(({ id, label, about }) => ({
        label,
        slot: id,
        get about() {
            return soundSettings.custom[id] ?? about;
        },
    })),
};

export const typing: SettingsSection = {
    title: "Typing",
    settings: [
        typingSettings.toggle("on", "Sounds while I type", { about: "In chats and everywhere else, but never in a password." }),
        typingSettings.choice(
            "style",
            "Sound",
            [
                ["soft", "Soft"],
                ["clicky", "Clicky"],
                ["typewriter", "Typewriter"],
                ["bubbles", "Bubbles"],
            ],
            { idle: () => !prefs.typing.on },
        ),
        typingSettings.slider("volume", "Volume", { step: 5, unit: " %", idle: () => !prefs.typing.on }),
        { label: "Try it", slot: "try", hidden: () => !prefs.typing.on },
    ],
};
