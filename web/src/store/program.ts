// The state of the program as the native side tells it: who is signed in, the settings, the game being played.

import { computed, reactive, ref } from "vue";
import { invoke, type AppStateRecord, type Plan, type Settings } from "@/bridge";
import { errorText } from "@/text/errors";
import { tellFailure } from "./notices";

export const program = reactive({
    ready: false,
    /** Why the state could not be read at the start. */
    problem: null as string | null,
    app: null as AppStateRecord | null,
    plan: "FREE" as Plan,
});

export const paired = computed(() => program.app?.paired ?? false);
export const profile = computed(() => program.app?.profile ?? null);
export const settings = computed(() => program.app?.settings ?? null);
export const playing = computed(() => program.app?.playing ?? null);

export async function readProgram() {
    try {
        program.app = await invoke("app_state");
        program.problem = null;
        program.ready = true;
    } catch (failure) {
        program.problem = errorText(failure);
    }
}

export async function readPlan() {
    try {
        const { active, plan } = await invoke("premium_overview");
        program.plan = active ? plan : "FREE";
    } catch {
        // The plan known so far holds until the next try.
    }
}

let settingsChanges = 0;

/** Changes settings at once and takes them back when they could not be kept. */
export async function changeSettings(change: Partial<Settings>) {
    const app = program.app;
    if (!app) return false;
    const before = app.settings;
    const number = ++settingsChanges;
    const { onboarded: _, ...shown } = change; // the first steps end only when this is saved
    app.settings = { ...before, ...shown };
    try {
        const kept = await invoke("settings_set", { settings: change });
        if (number === settingsChanges) app.settings = kept; // an earlier answer does not know the later change
        return true;
    } catch (failure) {
        // What was changed meanwhile stays.
        const own = Object.keys(shown) as (keyof typeof shown)[];
        const undone = own.filter((key) => app.settings[key] === shown[key]).map((key) => [key, before[key]]);
        app.settings = { ...app.settings, ...Object.fromEntries(undone) };
        tellFailure(failure, "Could not save that.");
        return false;
    }
}

/** The choices of the first steps are kept, and what was chosen is still on its way: the library waits for it. */
export const settingUp = ref(false);

/** The update is being installed: the program closes and opens again by itself. */
export const updating = ref(false);

export async function installUpdate() {
    if (updating.value) return;
    updating.value = true;
    await new Promise((resolve) => setTimeout(resolve, 900)); // long enough to read that it begins
    try {
        await invoke("update_install");
    } catch (failure) {
        updating.value = false;
        tellFailure(failure, "Could not install the update.");
    }
}
