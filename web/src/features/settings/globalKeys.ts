// The keys that work inside a game too: the native side takes them, or says why it cannot.

import { onScopeDispose, reactive, ref, watch } from "vue";
import { invoke } from "@/bridge";
import { GLOBAL_KEYS, keyBindings, type GlobalAction } from "@/prefs/keys";
import { tellFailure } from "@/store";

/** A field waits for a key: whichever is pressed reaches it, and does nothing else. */
export const keysRest = ref(false);

/** Taken from the window's shortcuts too; none while there is no panel. */
export const overlayKey = ref("");

export const keyErrors = reactive<Partial<Record<GlobalAction, string>>>({});

/** Registers the keys now and after each change. */
export function startGlobalKeys() {
    watch(() => [keysRest.value, ...GLOBAL_KEYS.map((action) => keyBindings[action])].join("\n"), registerKeys, {
        immediate: true,
    });
    // Whoever is signed out while a field waits leaves no keys at rest.
    onScopeDispose(() => {
        keysRest.value = false;
        void registerKeys();
    });
}

export async function registerKeys() {
    const bindings = GLOBAL_KEYS.map((action) => ({ action, key: keyBindings[action] }));
    try {
        for (const { action, key, error } of await invoke("keybinds_set", { bindings, resting: keysRest.value })) {
            if (action === "overlay") overlayKey.value = error ? "" : key;
            const sent = bindings.find((binding) => binding.action === action);
            if (!sent || sent.key !== keyBindings[sent.action]) continue; // another one was chosen meanwhile
            if (error) keyErrors[sent.action] = error;
            else {
                delete keyErrors[sent.action];
                keyBindings[sent.action] = key;
            }
        }
    } catch (failure) {
        if (bindings.some(({ key }) => key)) tellFailure(failure, "Could not set the keys.");
    }
}
