// Getting add-ons and removing them. One is downloaded at a time; the others wait their turn.

import { onScopeDispose, reactive } from "vue";
import { invoke, listen, type ModuleView } from "@/bridge";
import { readModules, tellFailure } from "@/store";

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
