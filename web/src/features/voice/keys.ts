// What the page does when a key for voice is pressed anywhere on the PC, or a button of the overlay.

import { ref } from "vue";
import { listen } from "@/bridge";
import { keyBindings } from "@/prefs/keys";

/** The push-to-talk key is held, or was a moment ago. */
export const pushing = ref(false);

const handlers = new Set<{ action: string; handler: () => void }>();
let listening = false;
let releasing: ReturnType<typeof setTimeout> | undefined;

/** Runs the handler for an action until the returned function is called. */
export function onKeybind(action: string, handler: () => void) {
    followKeys();
    const entry = { action, handler };
    handlers.add(entry);
    return () => void handlers.delete(entry);
}

export function followKeys() {
    if (!listening) listen("keybind", take);
    listening = true;
}

function take(action: string) {
    if (!action.startsWith("ptt:")) return [...handlers].forEach((entry) => entry.action === action && entry.handler());
    clearTimeout(releasing);
    if (action === "ptt:up" && keyBindings.release > 0)
        releasing = setTimeout(() => (pushing.value = false), keyBindings.release);
    else pushing.value = action === "ptt:down";
}
