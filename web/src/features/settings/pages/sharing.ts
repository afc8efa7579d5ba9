// What others see of the user and of this PC.

import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { SCREEN_CHOICES } from "@/features/share/names";
import { programToggle, settingsOf, type SettingsSection } from "../setting";

const privacySettings = settingsOf(PREFS.privacy, () => prefs.privacy);
const screenSettings = settingsOf(PREFS.screen, () => prefs.screen);

export const privacy: SettingsSection[] = [
    {
        title: "What friends see",
        settings: [
            programToggle("sharePresence", true, "Show my friends what I am playing", {
                about: "They see the game as it starts, whether you are online, and the game you played last. Switching it off removes all of it.",
            }),
            privacySettings.toggle("voiceActivity", "Show that I am in a voice channel"),
            privacySettings.toggle("shareActivity", "Show that I am sharing my screen"),
            programToggle("discordPresence", false, "Show the game in Discord", { about: "While Discord runs on this PC." }),
        ],
    },
    {
        title: "This PC",
        settings: [
            programToggle("phoneRemote", false, "Let my phone control this PC", {
                about: "Pexlo on your phone can then start and stop games here. Every request is signed with your keys.",
            }),
            programToggle("vaultFill", true, "Fill in passwords", {
                about: "Offers your logins from the Password Vault where a browser or a launcher asks for them.",
                needs: "accessibility",
            }),
        ],
    },
];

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
                about: "Slower, for graphics cards that show the others a black or broken picture. Counts from the next share.",
            }),
            screenSettings.toggle("stats", SCREEN_CHOICES.stats, {
                about: "Frames, size and rate in a corner of the shared picture.",
            }),
        ],
    },
];
