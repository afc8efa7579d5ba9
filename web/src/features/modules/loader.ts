// Brings each installed module's styles and script into the page.

import { reactive } from "vue";
import { insideProgram, type ModuleView } from "@/bridge";
import { loadedModules, tellError, type ModuleParts } from "@/store";
import { begins, hangs, hasEnded } from "./hangs";

const BASE = insideProgram ? "http://pexlo-module.localhost" : "/__modules__";

/** By id, why a module could not be opened. */
export const failedModules = reactive(new Map<string, string>());

const loads = new Map<string, { elements: Element[]; done: Promise<void> }>();

// One script runs after the other, so that it is known which one hangs.
let lastRun: Promise<void> = Promise.resolve();

/** Once for each module; one that failed is tried again, and one that hangs only where somebody asks for it. */
export function loadModule(module: ModuleView, { asked = false } = {}) {
    const { id, name } = module;
    const running = loads.get(id);
    if (running) return running.done;
    if (hangs(module) && !asked) {
        const text = `${name} was left out, because Pexlo twice did not get past its start. Remove it, or try again.`;
        if (!failedModules.has(id)) tellError(text);
        failedModules.set(id, text);
        return Promise.resolve();
    }

    const version = module.installed ?? module.version;
    const address = (file: string) => `${BASE}/${id}/${file}?v=${encodeURIComponent(version)}`;
    const styles = Object.assign(document.createElement("link"), { rel: "stylesheet", href: address("index.css") });
    const script = Object.assign(document.createElement("script"), { src: address("index.js") });
    const isWanted = () => loads.get(id)?.elements.includes(script); // not removed meanwhile

    async function run() {
        if (!isWanted()) return;
        begins(module);
        try {
            Reflect.set(globalThis, globalName(id), undefined); // What an earlier script left behind does not count.
            await Promise.all([add(styles).catch(() => {}), add(script)]);
            if (isWanted()) {
                loadedModules.set(id, { ...partsOf(id), version });
                failedModules.delete(id);
            }
        } catch (failure) {
            console.warn(`Module ${id}:`, failure);
            if (isWanted()) {
                forgetModule(id);
                failedModules.set(id, cannotOpen(module));
            }
        }
        await new Promise((goOn) => setTimeout(goOn)); // what the script left is drawn by then
        hasEnded(id);
    }
    const done = (lastRun = lastRun.then(run));
    loads.set(id, { elements: [styles, script], done });
    return done;
}

export const cannotOpen = ({ name }: ModuleView) => `${name} could not be opened. Remove it and install it again.`;

/** Loads these modules, and forgets all others. */
export function loadOnly(installed: ModuleView[]) {
    for (const id of [...loads.keys(), ...failedModules.keys()])
        if (!installed.some((module) => module.id === id)) {
            forgetModule(id);
            hasEnded(id);
        }
    for (const module of installed) void loadModule(module);
}

function forgetModule(id: string) {
    for (const element of loads.get(id)?.elements ?? []) {
        element.remove();
        element.dispatchEvent(new Event("error")); // no other event may come any more, and the next module waits
    }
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
