// What the program does by itself: its start, its updates, what it keeps and which games it notices.

import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { program } from "@/store";
import { programToggle, settingsOf, type Setting, type SettingsSection } from "../setting";

const developerSettings = settingsOf(PREFS.developer, () => prefs.developer);

export const start: SettingsSection = {
    settings: [
        programToggle("launchAtStartup", true, "Start with the PC", {
            about: "Quietly, in the tray, so that your games are counted from the first minute.",
        }),
        programToggle("closeToTray", true, "Keep running when the window closes", {
            about: "Pexlo stays in the tray. Quit it from there. Where there is no tray, start Pexlo again to open its window, and switch this off to quit by closing it.",
        }),
    ],
};

export const version: Setting = {
    get label() {
        return `Pexlo ${program.app?.version ?? ""}`;
    },
};
export const whatsNew: Setting = { label: "What’s new", about: "What each version of Pexlo brought." };

export const kept: SettingsSection = {
    title: "Data on this PC",
    settings: [
        {
            label: "Conversations",
            slot: "forget",
            about: "The end of your last chats is kept here, so that they open at once.",
        },
    ],
};

export const shopFolder: Setting = { label: "Games from the store" };
export const play: SettingsSection = {
    title: "Noticing games",
    settings: [
        programToggle("detectOtherGames", true, "Find games that no launcher installed", {
            about: "A program you have used for a few minutes is added when the files beside it are the ones games carry.",
        }),
        programToggle("ratePrompts", true, "Ask me to rate a game", {
            about: "A small card after you have played it for the first time, and never a second one.",
        }),
    ],
};

export const developer: SettingsSection[] = [
    {
        settings: [
            developerSettings.toggle("on", "Developer mode", {
                about: "Servers and add-ons show what people who build for Pexlo need, such as ids to copy.",
            }),
        ],
    },
];
