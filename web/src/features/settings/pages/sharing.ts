// What others see of the user, and what the program does by itself.

import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { SCREEN_CHOICES } from "@/features/share/names";
import { program } from "@/store";
import { programToggle, settingsOf, type Setting, type SettingsSection } from "../setting";

const privacySettings = settingsOf(PREFS.privacy, () => prefs.privacy);
const screenSettings = settingsOf(PREFS.screen, () => prefs.screen);
const developerSettings = settingsOf(PREFS.developer, () => prefs.developer);

export const privacy: SettingsSection[] = [
    {
        title: "What friends see",
        settings: [
            programToggle("sharePresence", "Show my friends what I am playing", {
                about: "They see the game as it starts, whether you are online, and the game you played last. Switching it off removes all of it.",
            }),
            privacySettings.toggle("voiceActivity", "Show that I am in a voice channel"),
            privacySettings.toggle("shareActivity", "Show that I am sharing my screen"),
            programToggle("discordPresence", "Show the game in Discord", { about: "While Discord runs on this PC." }),
        ],
    },
    {
        title: "This PC",
        settings: [
            programToggle("phoneRemote", "Let my phone control this PC", {
                about: "Pexlo on your phone can then start and stop games here. Every request is signed with your keys.",
            }),
            programToggle("vaultFill", "Fill in passwords", {
                about: "Offers your logins from the Password Vault where a browser or a launcher asks for them.",
                needs: "accessibility",
            }),
        ],
    },
];

export const start: SettingsSection = {
    settings: [
        programToggle("launchAtStartup", "Start with the PC", {
            about: "Quietly, in the tray, so that your games are counted from the first minute.",
        }),
        programToggle("closeToTray", "Keep running when the window closes", {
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
        programToggle("detectOtherGames", "Find games that no launcher installed", {
            about: "A program you have used for a few minutes is added when the files beside it are the ones games carry.",
        }),
        programToggle("ratePrompts", "Ask me to rate a game", {
            about: "A small card after a longer session, at most once for each game.",
        }),
    ],
};

export const screen: SettingsSection[] = [
    {
        settings: [
            screenSettings.toggle("previews", "Show previews", {
                about: "Moving pictures of what others share in a server’s voice channel, before you join.",
            }),
            screenSettings.toggle("leaveVoiceOut", SCREEN_CHOICES.leaveVoiceOut, {
                about: "A shared screen’s sound goes without Discord, Teams and other programs for talking.",
            }),
            screenSettings.toggle("followClicks", SCREEN_CHOICES.followClicks, {
                about: "With several monitors, a shared screen moves to the one you last clicked on.",
            }),
            screenSettings.toggle("attenuate", "Lower the shared sound while somebody speaks", {
                about: "In a server’s voice channel.",
            }),
            screenSettings.slider("attenuation", "How much lower", { step: 5, unit: " %", idle: () => !prefs.screen.attenuate }),
        ],
    },
    {
        title: "When something is wrong",
        settings: [
            screenSettings.toggle("compatible", SCREEN_CHOICES.compatible, {
                about: "Slower, for graphics cards that show the others a black or broken picture.",
            }),
            screenSettings.toggle("stats", SCREEN_CHOICES.stats, {
                about: "Frames, size and rate in a corner of the shared picture.",
            }),
        ],
    },
];

export const developer: SettingsSection[] = [
    {
        settings: [
            developerSettings.toggle("on", "Developer mode", {
                about: "Servers and add-ons show what people who build for Pexlo need, such as ids to copy.",
            }),
        ],
    },
];
