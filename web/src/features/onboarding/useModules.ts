// The add-ons on offer during the first steps, and which of them the user wants.

import { computed, ref, shallowRef } from "vue";
import { invoke, type ModuleView } from "@/bridge";

export function useModules() {
    const offered = shallowRef<ModuleView[]>([]);
    const state = ref<"unread" | "loading" | "ready" | "failed">("unread");
    const wanted = ref<string[]>(["community"]);

    async function read() {
        if (state.value === "loading" || state.value === "ready") return;
        state.value = "loading";
        try {
            offered.value = (await invoke("module_catalog")).filter(({ compatible }) => compatible);
            state.value = "ready";
        } catch {
            state.value = "failed";
        }
    }

    function want(id: string, on: boolean) {
        wanted.value = on ? [...wanted.value, id] : wanted.value.filter((one) => one !== id);
    }

    const chosen = computed(() => offered.value.filter(({ id, installed }) => !installed && wanted.value.includes(id)));

    return {
        offered,
        state,
        wanted,
        want,
        read,
        chosen,
        bytes: computed(() => chosen.value.reduce((sum, { size }) => sum + size, 0)),
    };
}
