// What lies over a game. The program keeps these settings, and the overlay's panel changes them too.

import { reactive, ref } from "vue";
import { invoke, type OverlaySettings } from "@/bridge";
import { choice, flag, text, whole } from "@/prefs/fields";
import { tellFailure } from "@/store";
import { DEFAULT_OVERLAY } from "../../overlay/settings";
import { registerKeys } from "../globalKeys";
import { settingsOf, type SettingsSection } from "../setting";

const FIELDS = {
    enabled: flag(false),
    voice: flag(true),
    side: choice<string>("left", "right"),
    place: choice<string>("top", "middle", "bottom"),
    size: choice<string>("normal", "small", "large"),
    names: flag(true),
    onlySpeaking: flag(false),
    opacity: whole(90, 30, 100),
    panel: flag(true),
    panelKey: text(60),
};

export const overlay = reactive<OverlaySettings>({ ...DEFAULT_OVERLAY });
const keyError = ref<string | null>(null);
let saving = 0;
let saves = 0;

/** The places may have been dragged in the panel meanwhile. A change that is still on its way here counts for more. */
export async function readOverlay() {
    if (saving) return;
    const before = saves;
    const answer = await invoke("overlay_settings");
    if (saving || saves !== before) return;
    Object.assign(overlay, answer.settings);
    keyError.value = answer.keyError;
}

function changed(field: keyof OverlaySettings) {
    if (field === "side" || field === "place") overlay.voiceAt = null;
    if (field === "panelKey") keyError.value = null;
    clearTimeout(saving);
    saving = window.setTimeout(saveOverlay, 250);
}

export async function saveOverlay() {
    clearTimeout(saving);
    saving = 0;
    saves++;
    try {
        const answer = await invoke("overlay_settings_set", { settings: { ...overlay } });
        keyError.value = answer.keyError;
        if (!answer.keyError) overlay.panelKey = answer.settings.panelKey;
        void registerKeys(); // it may take a key from them, or leave them one
    } catch (failure) {
        tellFailure(failure);
    }
}

/** From where they were dragged, the notes go back to their corner. */
export async function putNotesBack() {
    await readOverlay();
    if (!overlay.notesAt) return;
    overlay.notesAt = null;
    await saveOverlay();
}

/** Nobody waits for the pause after the last change any more. */
export function endOverlayChanges() {
    if (saving) void saveOverlay();
}

const idle = () => !overlay.enabled;
const rows = settingsOf(FIELDS, () => overlay, changed);

export const inGames: SettingsSection = {
    settings: [
        rows.toggle("enabled", "Show the overlay in games", {
            about: "Who is talking at the edge of your game, and a panel with your friends, chats and voice on a key. They are Pexlo's own windows over the game: nothing is put into the game, so anti-cheat has nothing to look at.",
        }),
    ],
};

export const talking: SettingsSection = {
    title: "Who is talking",
    settings: [
        rows.toggle("voice", "Show who is talking", {
            about: "While you are in a voice channel or a call and a game you play is in front. It never takes the focus, and the mouse goes through it.",
            idle,
        }),
        rows.choice("side", "Side of the screen", [
            ["left", "Left"],
            ["right", "Right"],
        ]),
        rows.choice("place", "Height", [
            ["top", "Top"],
            ["middle", "Middle"],
            ["bottom", "Bottom"],
        ]),
        rows.choice("size", "Size", [
            ["small", "Small"],
            ["normal", "Normal"],
            ["large", "Large"],
        ]),
        rows.toggle("names", "Names", { about: "Beside the faces. Without them the column is only as wide as a face." }),
        rows.toggle("onlySpeaking", "Only who is speaking", { about: "Nobody is drawn until somebody talks." }),
        rows.slider("opacity", "Opacity", { step: 5, unit: " %" }),
        {
            label: "Place it yourself",
            slot: "place",
            get about() {
                return `In a game, press ${overlay.panelKey || "the panel key"} and choose Arrange: drag the column of who is talking, and where notes appear, anywhere on the screen.`;
            },
        },
    ],
};

export const panel: SettingsSection = {
    title: "Panel",
    settings: [
        rows.toggle("panel", "Open the panel with a key", {
            about: "Over the game: what you play and for how long, friends playing, your chats to read and answer, and the voice with mute, deafen and leave. The key again or Esc takes you back to the game.",
            idle,
        }),
        rows.key("panelKey", "Key", {
            about: "Works anywhere, also when the main window is closed. While Pexlo holds it, the game does not get that key.",
            problem: () => keyError.value,
        }),
    ],
};
