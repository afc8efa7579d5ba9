// A script that never ends takes the whole window with it, and would do so at every start. The one that is running is
// therefore kept, and what the page did not get past twice in a row is left out.

import type { ModuleView } from "@/bridge";

const RUNNING = "pexlo.moduleRunning";

/** By id. Another version gets chances of its own. */
type Attempts = Record<string, { version: string; times: number }>;

export const hangs = (module: ModuleView) => timesOf(module) >= 2;

export function begins(module: ModuleView) {
    store({ ...attempts(), [module.id]: { version: module.installed!, times: timesOf(module) + 1 } });
}

export function hasEnded(id: string) {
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
