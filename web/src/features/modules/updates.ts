// Modules keep themselves up to date. A script cannot be taken out of a page, so a newer one needs a reload: that waits
// for a moment at which it costs the user nothing.

import { watch } from "vue";
import { invoke } from "@/bridge";
import { loadedModules, modules, readModules } from "@/store";

const LOOK_EVERY = 20 * 60_000;
const ASK_AGAIN = 30_000;
const LEAST_BETWEEN_RELOADS = 60_000;
const LAST_RELOAD = "pexlo.moduleReload";

let held = false;
let reloadPending = false;

/** While a module keeps the window, as for a voice channel. */
export function holdReloads(on: boolean) {
    held = on;
}

export function keepModulesUpToDate() {
    watch(isOutdated, (outdated) => outdated && !reloadPending && reload());
    setInterval(lookForUpdates, LOOK_EVERY);
    return lookForUpdates();
}

async function lookForUpdates() {
    if (reloadPending) return;
    const offered = await invoke("module_catalog").catch(() => []);
    const newer = offered.filter(({ installed, update, compatible }) => installed && update && compatible);
    // What fails leaves the installed version, and is tried again at the next look.
    for (const { id } of newer) await invoke("module_install", { id }).catch(() => {});
    if (newer.length) await readModules();
}

function isOutdated() {
    return modules.installed.some(({ id, installed }) => loadedModules.has(id) && loadedModules.get(id)!.version !== installed);
}

function reload() {
    reloadPending = true;
    if (held || isTyping()) return void setTimeout(reload, ASK_AGAIN);
    // Whatever is wrong with a module or the catalogue, the window does not reload in circles.
    if (Date.now() - Number(sessionStorage.getItem(LAST_RELOAD)) < LEAST_BETWEEN_RELOADS) return;
    sessionStorage.setItem(LAST_RELOAD, String(Date.now()));
    reloadPending = false;
    location.reload();
}

const TEXT_FIELDS = "textarea, input:not([type=range], [type=checkbox], [type=radio], [type=color], [type=button])";

function isTyping() {
    const focused = document.activeElement as HTMLInputElement | null;
    if (focused?.isContentEditable) return Boolean(focused.textContent);
    return Boolean(focused?.matches(TEXT_FIELDS) && focused.value);
}
