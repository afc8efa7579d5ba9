// The keys that work inside a game too: the native side takes them, or says why it cannot.

import { reactive, watch } from "vue";
import { invoke } from "@/bridge";
import { GLOBAL_ACTIONS, keyBindings, type GlobalAction } from "@/prefs/keys";
import { tellFailure } from "@/store";

const ACTIONS: GlobalAction[] = [...GLOBAL_ACTIONS.map(({ id }) => id), "ptt"];

export const keyErrors = reactive<Partial<Record<GlobalAction, string>>>({});

/** Registers the keys now and after each change. */
export function startGlobalKeys() {
    watch(() => ACTIONS.map((action) => keyBindings[action]).join("\n"), register, { immediate: true });
}

async function register() {
    const bindings = ACTIONS.map((action) => ({ action, key: keyBindings[action] }));
    try {
        const taken = await invoke("keybinds_set", { bindings });
        for (const { action, key, error } of taken as { action: GlobalAction; key: string; error: string | null }[]) {
            if (!ACTIONS.includes(action)) continue; // the overlay's key belongs to its own settings
            if (error) keyErrors[action] = error;
            else {
                delete keyErrors[action];
                keyBindings[action] = key;
            }
        }
    } catch (failure) {
        if (bindings.some(({ key }) => key)) tellFailure(failure, "Could not set the keys.");
    }
}
