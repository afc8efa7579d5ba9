// The modules' life in the main window.

import { watch, watchEffect } from "vue";
import { goInstead, modules, place, readModules } from "@/store";
import { offerHostObject } from "./hostObject";
import { loadOnly } from "./loader";
import { keepModulesUpToDate } from "./updates";

export async function startModules() {
    offerHostObject();
    watch(() => modules.installed, loadOnly, { immediate: true });
    await readModules();
    watchEffect(leaveMissingModule);
    await keepModulesUpToDate();
}

function leaveMissingModule() {
    const { view } = place.value;
    if (view.startsWith("module:") && !modules.installed.some(({ id }) => view === `module:${id}`)) goInstead("modules");
}
