// How Pexlo looks and reads.

import { computed } from "vue";
import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { tellFailure } from "@/store";
import { programToggle, settingsOf, type Setting, type SettingsSection } from "../setting";
import { overlay, putNotesBack } from "./overlay";

const access = settingsOf(PREFS.accessibility, () => prefs.accessibility);
const words = settingsOf(PREFS.language, () => prefs.language);
const colours = settingsOf({ online: PREFS.appearance.online }, () => prefs.appearance);
const popup = settingsOf(PREFS.notifications.popup, () => prefs.notifications.popup);

export const online: SettingsSection = {
    title: "People",
    settings: [colours.colour("online", "Online colour", "From the theme", { about: "The mark beside people who are here." })],
};

export const accessibility: SettingsSection[] = [
    {
        title: "Text",
        settings: [
            access.slider("textSize", "Text size", {
                step: 5,
                unit: " %",
                countsWhenLetGo: true,
                about: "Everything grows with it, also in chats, in calls and in the overlay’s panel.",
            }),
            access.slider("zoom", "Zoom", {
                step: 5,
                unit: " %",
                countsWhenLetGo: true,
                about: "Makes everything in this window larger or smaller, pictures included.",
            }),
            access.choice("lineHeight", "Line spacing", [
                ["normal", "Normal"],
                ["relaxed", "Relaxed"],
            ]),
            access.toggle("underlineLinks", "Underline links", { about: "Tells them apart without their colour." }),
        ],
    },
    {
        title: "Space",
        settings: [
            access.choice("density", "Density", [
                ["compact", "Compact"],
                ["default", "Normal"],
                ["spacious", "Spacious"],
            ]),
            access.choice("chatDisplay", "Messages", [
                ["cozy", "With pictures"],
                ["compact", "One line each"],
            ]),
            access.choice(
                "groupSpacing",
                "Between messages",
                [
                    ["tight", "Tight"],
                    ["normal", "Normal"],
                    ["wide", "Wide"],
                ],
                {
                    about: "The room between what different people wrote.",
                },
            ),
        ],
    },
    {
        title: "Colour and motion",
        settings: [
            access.choice(
                "contrast",
                "Contrast",
                [
                    ["normal", "Normal"],
                    ["high", "High"],
                ],
                { about: "High makes lines and quiet texts stand out." },
            ),
            access.slider("saturation", "Saturation", { step: 5, unit: " %", about: "Fewer colours, down to none at 0 %." }),
            access.choice("reduceMotion", "Reduce motion", [
                ["system", "Like the system"],
                ["on", "On"],
                ["off", "Off"],
            ]),
            access.toggle("alwaysFocusRing", "Always show the focus", {
                about: "A ring around the chosen control, also after a press with the mouse.",
            }),
        ],
    },
    {
        title: "People",
        settings: [
            access.choice("avatars", "Pictures of people", [
                ["default", "As designed"],
                ["round", "Round"],
                ["square", "Square"],
            ]),
            access.choice("statusMark", "Online mark", [
                ["square", "Square"],
                ["round", "Round"],
            ]),
            access.choice("speaking", "Who is speaking", [
                ["edge", "A ring"],
                ["bars", "Moving bars"],
                ["none", "Nothing"],
            ]),
        ],
    },
];

export const language: SettingsSection[] = [
    {
        settings: [
            words.choice(
                "language",
                "Language",
                [
                    ["en", "English"],
                    ["cs", "Čeština"],
                ],
                {
                    about: "Dates and times follow it. Pexlo’s own texts are in English so far.",
                },
            ),
            words.choice("clock", "Clock", [
                ["auto", "Like the system"],
                ["24", "24 hours"],
                ["12", "12 hours"],
            ]),
            words.choice("date", "Dates", [
                ["auto", "Like the system"],
                ["dmy", "Day, month, year"],
                ["mdy", "Month, day, year"],
                ["ymd", "Year, month, day"],
            ]),
            words.choice(
                "weekStart",
                "First day of the week",
                [
                    ["auto", "Like the system"],
                    ["mon", "Monday"],
                    ["sun", "Sunday"],
                ],
                { about: "For the calendars of your servers." },
            ),
        ],
    },
];

export const notesWhen: SettingsSection = {
    title: "Tell me when",
    settings: [
        programToggle("friendToasts", true, "A friend starts a game"),
        programToggle("messageToasts", true, "Somebody writes to me", { about: "Not while their chat is open in front of you." }),
        popup.toggle("overGames", "Also over full-screen games", {
            about: "A small card at the top. It never takes the keyboard from the game.",
        }),
    ],
};

const corner = popup.choice("position", "Where", [
    ["top-left", "Top left"],
    ["top-right", "Top right"],
]);
const toTheirCorner = () => void putNotesBack().catch((failure) => tellFailure(failure));

// Over a game they can be dragged anywhere; then they are in neither corner until one is chosen.
const where: Setting = {
    ...corner,
    get about() {
        return overlay.notesAt ? "Where you dragged them over a game." : undefined;
    },
    value: computed({
        get: () => (overlay.notesAt ? null : corner.value.value),
        set(position) {
            corner.value.value = position;
            toTheirCorner();
        },
    }),
    reset: toTheirCorner,
};

export const noteLooks: SettingsSection = {
    title: "How they look",
    settings: [
        { label: "See a real one", slot: "example", about: "It appears over everything, as it will." },
        where,
        popup.slider("seconds", "Stays for", { unit: " s" }),
        popup.choice("shape", "Corners", [
            ["square", "Square"],
            ["rounded", "Rounded"],
            ["pill", "Round"],
        ]),
        popup.choice("animation", "Arrives", [
            ["slide", "Slides in"],
            ["fade", "Fades in"],
            ["pop", "Pops up"],
            ["none", "At once"],
        ]),
        popup.colour("accent", "Accent", "None", { about: "A line of your colour along the card." }),
    ],
};
