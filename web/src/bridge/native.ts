import type { Commands } from "./commands";
import type { Events } from "./events";

/** What the program puts into each of its pages before their scripts run. */
export interface PexloNative {
    invoke(command: string, args?: object | Uint8Array): Promise<unknown>;
    listen(event: string, handler: (payload: unknown) => void): () => void;
    channel(onMessage: (message: string | ArrayBuffer) => void): string;
    /** The service's origin, where its pictures and pages are. */
    service?: string;
    /** What the person chose for the whole desktop, and the engine does not ask for. */
    desktop?: {
        /** How to write dates and times, where that is not as its language does: "de-DE". */
        dates: string;
        reducesMotion: boolean;
    };
}

declare global {
    // eslint-disable-next-line no-var
    var pexloNative: PexloNative | undefined;
}

/** Commands of the window shell itself, which every window may call. */
interface ShellCommands {
    "plugin:window|start_dragging": [null, null];
    "plugin:window|start_resize_dragging": [{ direction: string }, null];
    "plugin:window|toggle_maximize": [null, null];
    "plugin:webview|set_webview_zoom": [{ value: number }, null];
}

type AllCommands = Commands & ShellCommands;
export type CommandName = keyof AllCommands;
export type Arguments<Name extends CommandName> = AllCommands[Name][0];
export type Answer<Name extends CommandName> = AllCommands[Name][1];

/** The page runs inside the program, not in a plain browser. */
export const insideProgram = globalThis.pexloNative !== undefined;

export const serviceOrigin = globalThis.pexloNative?.service ?? "https://pexlo.example";

export const desktop = globalThis.pexloNative?.desktop;

/** The service's name as people type it. */
export const serviceDomain = new URL(serviceOrigin).host;

let native = globalThis.pexloNative;

/** Outside the program a demonstration answers, so that every view can be tried in a plain browser. */
export async function connect() {
    if (import.meta.env.MODE !== "program") native ??= (await import("./demo")).demonstration();
}

function connected() {
    if (!native) throw new Error("The page called the native side before it was connected.");
    return native;
}

/** Calls a command. It rejects with the command's error text: errorText() makes a sentence of it. */
export function invoke<Name extends CommandName>(command: Name, ...args: Arguments<Name> extends null ? [] : [Arguments<Name>]) {
    return connected().invoke(command, args[0] ?? undefined) as Promise<Answer<Name>>;
}

/** Hears an event until the returned function is called. */
export function listen<Name extends keyof Events>(event: Name, handler: (payload: Events[Name]) => void) {
    return connected().listen(event, handler as (payload: unknown) => void);
}

/** An argument for a command that streams its answer. */
export function channel(onMessage: (message: string | ArrayBuffer) => void) {
    return connected().channel(onMessage);
}
