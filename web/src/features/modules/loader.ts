// Brings each installed module's styles and script into the page.

import { reactive } from "vue";
import { insideProgram, type ModuleView } from "@/bridge";
import { loadedModules, type ModuleParts } from "@/store";

const BASE = insideProgram ? "http://pexlo-module.localhost" : "/__modules__";

/** By id, why a module could not be opened. */
export const failedModules = reactive(new Map<string, string>());

const loads = new Map<string, { elements: Element[]; done: Promise<void> }>();

/** Once for each module; one that failed is tried again. */
export function loadModule(module: ModuleView) {
    const { id, name } = module;
    const running = loads.get(id);
    if (running) return running.done;

    const version = module.installed ?? module.version;
    const address = (file: string) => `${BASE}/${id}/${file}?v=${encodeURIComponent(version)}`;
    const styles = Object.assign(document.createElement("link"), { rel: "stylesheet", href: address("index.css") });
    const script = Object.assign(document.createElement("script"), { src: address("index.js") });
    const isWanted = () => loads.get(id)?.elements.includes(script); // not removed meanwhile
    Reflect.set(globalThis, globalName(id), undefined); // What an earlier script left behind does not count.
    const done = Promise.all([add(styles).catch(() => {}), add(script)])
        .then(() => {
            if (!isWanted()) return;
            loadedModules.set(id, { ...partsOf(id), version });
            failedModules.delete(id);
        })
        .catch((failure) => {
            if (!isWanted()) return;
            console.warn(`Module ${id}:`, failure);
            forgetModule(id);
            failedModules.set(id, `${name} could not be opened. Remove it and install it again.`);
        });
    loads.set(id, { elements: [styles, script], done });
    return done;
}

/** Loads these modules, and forgets all others. */
export function loadOnly(installed: ModuleView[]) {
    for (const id of [...loads.keys(), ...failedModules.keys()])
        if (!installed.some((module) => module.id === id)) forgetModule(id);
    for (const module of installed) void loadModule(module);
}

function forgetModule(id: string) {
    for (const element of loads.get(id)?.elements ?? []) element.remove();
    loads.delete(id);
    loadedModules.delete(id);
    failedModules.delete(id);
}

const globalName = (id: string) => `PexloModule_${id}`;

function partsOf(id: string): ModuleParts {
    const left: Partial<ModuleParts> | undefined = Reflect.get(globalThis, globalName(id));
    if (!left?.Page) throw new Error("The module did not leave a page behind.");
    return { Page: left.Page, Settings: left.Settings, badge: left.badge };
}

function add(element: HTMLElement) {
    return new Promise((resolve, reject) => document.head.append(Object.assign(element, { onload: resolve, onerror: reject })));
}
