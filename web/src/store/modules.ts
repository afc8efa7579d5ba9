// The add-on modules on this PC.

import { reactive } from "vue";
import { invoke, type ModuleView } from "@/bridge";

export const modules = reactive({ installed: [] as ModuleView[], ready: false });

export async function readModules() {
    try {
        modules.installed = (await invoke("module_installed")).filter((module) => module.installed);
        modules.ready = true;
    } catch {
        // The places known so far stay.
    }
}
