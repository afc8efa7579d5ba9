// A script that never ends takes the whole window with it, and would do so at every start. The one that is running is
// therefore kept, and what the page did not get past twice in a row is left out.

import { watch } from "vue";
import type { ModuleView } from "@/bridge";
import { closing } from "@/bridge/window";

const RUNNING = "pexlo.moduleRunning";

/** By id. Another version gets chances of its own. */
type Attempts = Record<string, { version: string; times: number }>;

export const hangs = (module: ModuleView) => timesOf(module) >= 2;

// Whoever closes the window meanwhile has met no hang, or the page would not have heard of it.
let before: Attempts | null = null;
watch(closing, () => before && store(before), { flush: "sync" });

export function begins(module: ModuleView) {
    if (closing.value) return;
    before = attempts();
    store({ ...before, [module.id]: { version: module.installed!, times: timesOf(module) + 1 } });
}

export function hasEnded(id: string) {
    before = null;
    const { [id]: ended, ...others } = attempts();
    if (ended) store(others);
}

function timesOf({ id, installed }: ModuleView) {
    const attempt = attempts()[id];
    return attempt?.version === installed ? attempt.times : 0;
}

function attempts(): Attempts {
    try {
        return JSON.parse(localStorage.getItem(RUNNING) ?? "{}");
    } catch {
        return {};
    }
}

function store(now: Attempts) {
    try {
        localStorage.setItem(RUNNING, JSON.stringify(now));
    } catch {
        // Then no hang is noticed.
    }
}
