// Getting add-ons and removing them. One is downloaded at a time; the others wait their turn.

import { onScopeDispose, reactive, ref } from "vue";
import { invoke, listen, type ModuleView } from "@/bridge";
import { prefs } from "@/prefs";
import { readModules, tellFailure } from "@/store";

/** The servers were just added, and their look has never been chosen. */
export const settingUpServers = ref(false);

export function useInstalling() {
    const installing = reactive({
        /** The one being downloaded, and how much of it is here, from 0 to 1. */
        now: null as ModuleView | null,
        share: 0,
        waiting: [] as string[],
    });
    let turn: Promise<unknown> = Promise.resolve();

    onScopeDispose(
        listen("module:progress", ({ id, received, total }) => {
            if (id === installing.now?.id) installing.share = total ? received / total : 0;
        }),
    );

    function install(module: ModuleView) {
        installing.waiting.push(module.id);
        const done = turn.then(() => download(module));
        turn = done;
        return done;
    }

    async function download(module: ModuleView) {
        Object.assign(installing, { now: module, share: 0 });
        installing.waiting = installing.waiting.filter((id) => id !== module.id);
        try {
            await invoke("module_install", { id: module.id });
            await readModules();
            if (module.id === "community" && !prefs.appearance.setup) settingUpServers.value = true;
            return true;
        } catch (failure) {
            tellFailure(failure);
            return false;
        } finally {
            installing.now = null;
        }
    }

    async function remove(module: ModuleView) {
        try {
            await invoke("module_remove", { id: module.id });
        } catch (failure) {
            return tellFailure(failure);
        }
        dispatchEvent(new CustomEvent("pexlo:module-removed", { detail: { id: module.id } }));
        await readModules();
    }

    return { installing, install, remove };
}
