// The add-on modules on this PC.

import { reactive, shallowReactive, type Component } from "vue";
import { invoke, type ModuleView } from "@/bridge";

export const modules = reactive({ installed: [] as ModuleView[], ready: false });

/** What a module's script leaves behind. */
export interface ModuleParts {
    Page: Component;
    Settings?: Component;
    badge?: () => number;
}

/** By id, those whose script has run. */
export const loadedModules = shallowReactive(new Map<string, ModuleParts & { version: string }>());

// They are part of the program now.
const RETIRED = ["achievements", "wishlist"];

export async function readModules() {
    const listed = (await invoke("module_installed").catch(() => null)) ?? [];
    modules.installed = listed.filter(({ id, installed }) => installed && !RETIRED.includes(id));
    modules.ready = true;
    for (const { id } of listed) if (RETIRED.includes(id)) invoke("module_remove", { id }).catch(() => {});
}

/** The number beside a module's place. A script that miscounts costs nothing but its own number. */
export function moduleBadge(id: string) {
    try {
        const count = Math.floor(Number(loadedModules.get(id)?.badge?.()));
        return count > 0 ? count : 0;
    } catch {
        return 0;
    }
}
