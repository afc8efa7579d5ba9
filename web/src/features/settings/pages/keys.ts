// The keys that do something from anywhere.

import { computed, ref } from "vue";
import { invoke } from "@/bridge";
import { GLOBAL_ACTIONS, keyBindings, setGlobalKey, setShortcut, WINDOW_SHORTCUTS, type GlobalAction } from "@/prefs/keys";
import { voiceSettings } from "../../voice/settings";
import { keyErrors, overlayKey } from "../globalKeys";
import type { Setting, SettingsSection } from "../setting";

const UNUSED_KEY = "You are heard all the time until you switch on push-to-talk under Voice.";

const globalKey = (action: GlobalAction, label: string, about: string): Setting => ({
    label,
    about,
    control: { kind: "key", inWindow: false },
    value: computed({ get: () => keyBindings[action], set: (name) => setGlobalKey(action, name) }),
    problem: () => keyErrors[action],
});

export const keys: SettingsSection[] = [
    {
        title: "Anywhere",
        about: "These work inside a game too. While Pexlo holds a key, the game does not get it.",
        settings: [
            {
                ...globalKey("ptt", "Push-to-talk", "Your microphone is on while you hold it. The game gets this key too."),
                problem: () => keyErrors.ptt ?? (keyBindings.ptt && !voiceSettings.pushToTalk ? UNUSED_KEY : null),
            },
            {
                label: "Goes on for a moment",
                about: "After the key is let go, so that no last word is cut off.",
                control: { kind: "slider", min: 0, max: 2000, step: 50, format: (ms) => `${ms} ms` },
                value: computed({ get: () => keyBindings.release, set: (ms) => (keyBindings.release = ms) }),
                idle: () => !keyBindings.ptt,
            },
            ...GLOBAL_ACTIONS.map(({ id, label, about }) => globalKey(id, label, about)),
        ],
    },
    {
        title: "In this window",
        settings: WINDOW_SHORTCUTS.map(({ id, label }) => ({
            label,
            control: { kind: "key", inWindow: true },
            value: computed({ get: () => keyBindings.window[id], set: (name) => setShortcut(id, name) }),
            problem() {
                const other = doesAnywhere(keyBindings.window[id]);
                return other ? `That key already does "${other}".` : null;
            },
        })),
    },
];

/** What a key does anywhere; this window never gets it then. */
function doesAnywhere(key: string) {
    if (!key) return undefined;
    if (key === overlayKey.value) return "Open the overlay";
    return GLOBAL_ACTIONS.find(({ id }) => keyBindings[id] === key)?.label ?? clipKeys.value.get(key);
}

/** What the recorder's keys do while it has them. They are chosen on the clips' own page. */
const clipKeys = ref(new Map<string, string>());

export async function readClipKeys() {
    const recorder = await invoke("clips_recorder_state").catch(() => null); // without the add-on there is none
    clipKeys.value = new Map();
    if (!recorder?.settings.enabled) return;
    if (!recorder.clipKeyError) clipKeys.value.set(recorder.settings.clipKey, "Save a clip");
    if (!recorder.shotKeyError) clipKeys.value.set(recorder.settings.shotKey, "Take a screenshot");
}
