// Keys that do something from anywhere: some all over the PC, others while a window of Pexlo has the focus.

import { storedRecord } from "./stored";

/** Registered with the native side, so that they work inside a game too. */
export const GLOBAL_ACTIONS = [
    { id: "mute", label: "Mute or unmute", about: "Switches your microphone, in a voice channel or a call." },
    { id: "deafen", label: "Deafen or undeafen", about: "Switches off what you hear, and your microphone with it." },
    {
        id: "share",
        label: "Share a screen or stop sharing",
        about: "Stops the share that is on; otherwise brings the window up with the chooser of what to share.",
    },
    { id: "camera", label: "Camera on or off", about: "In a voice channel." },
    { id: "leave", label: "Leave the voice channel", about: "Hangs up, wherever the program is." },
] as const;

export const WINDOW_SHORTCUTS = [
    { id: "search", label: "Search games and places", initial: "Ctrl+K" },
    { id: "places", label: "All places", initial: "Ctrl+." },
    { id: "focus", label: "Whole-window mode", initial: "Ctrl+\\" },
    { id: "back", label: "Back", initial: "Alt+Left" },
    { id: "forward", label: "Forward", initial: "Alt+Right" },
    { id: "library", label: "Go to the library", initial: "" },
    { id: "friends", label: "Go to friends", initial: "" },
    { id: "servers", label: "Go to Servers", initial: "" },
    { id: "clips", label: "Go to clips", initial: "" },
    { id: "vault", label: "Go to the password vault", initial: "" },
    { id: "premium", label: "Go to Premium", initial: "" },
    { id: "settings", label: "Go to settings", initial: "" },
] as const;

export type GlobalAction = (typeof GLOBAL_ACTIONS)[number]["id"] | "ptt";
export const GLOBAL_KEYS: GlobalAction[] = [...GLOBAL_ACTIONS.map(({ id }) => id), "ptt"];
export type WindowShortcut = (typeof WINDOW_SHORTCUTS)[number]["id"];

export interface KeyBindings extends Record<GlobalAction, string> {
    window: Record<WindowShortcut, string>;
    /** How long push-to-talk goes on after its key is let go, in milliseconds. */
    release: number;
}

/** Any other key would be lost to typing and to moving through the window. */
export function canBeShortcut(name: string) {
    return /\b(Ctrl|Alt|Win)\+|\bF\d+$/.test(name);
}

export function sanitiseKeys(value: unknown): KeyBindings {
    const from = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
    const inWindow = (typeof from.window === "object" && from.window !== null ? from.window : {}) as Record<string, unknown>;
    const name = (text: unknown, initial = "") => (typeof text === "string" && text.length <= 60 ? text : initial);
    const shortcut = (text: unknown, initial: string) => (text === "" || canBeShortcut(name(text)) ? name(text) : initial);
    const release = typeof from.release === "number" && Number.isFinite(from.release) ? from.release : 200;
    return {
        ...(Object.fromEntries(GLOBAL_KEYS.map((id) => [id, name(from[id])])) as Record<GlobalAction, string>),
        window: Object.fromEntries(WINDOW_SHORTCUTS.map(({ id, initial }) => [id, shortcut(inWindow[id], initial)])) as Record<
            WindowShortcut,
            string
        >,
        release: Math.min(2000, Math.max(0, Math.round(release))),
    };
}

export const keyBindings = storedRecord("pexlo.keybinds", sanitiseKeys);

/** Any other key alone would stop working everywhere else, and is refused. Push-to-talk leaves its key to everybody. */
const canBeGlobal = (name: string) => /^((Ctrl|Alt|Shift|Win)\+.*|F\d+|Pause|PrintScreen|ScrollLock)$/.test(name);

export function setGlobalKey(action: GlobalAction, name: string) {
    if (action === "ptt" || canBeGlobal(name)) freeKey(name);
    keyBindings[action] = name;
}

export function setShortcut(shortcut: WindowShortcut, name: string) {
    freeKey(name);
    keyBindings.window[shortcut] = name;
}

/** A key does one thing: whatever had it before goes without. */
function freeKey(name: string) {
    if (!name) return;
    for (const action of GLOBAL_KEYS) if (keyBindings[action] === name) keyBindings[action] = "";
    for (const { id } of WINDOW_SHORTCUTS) if (keyBindings.window[id] === name) keyBindings.window[id] = "";
}

/** Runs the window's shortcuts until the returned function is called. */
export function startShortcuts(run: (shortcut: WindowShortcut) => void) {
    const press = (event: KeyboardEvent) => {
        const name = keyName(event);
        const shortcut = name && WINDOW_SHORTCUTS.find(({ id }) => keyBindings.window[id] === name);
        if (!shortcut) return;
        event.preventDefault();
        if (!event.repeat) run(shortcut.id);
    };
    addEventListener("keydown", press);
    return () => removeEventListener("keydown", press);
}

const NAMED: Record<string, string> = {
    ArrowUp: "Up",
    ArrowDown: "Down",
    ArrowLeft: "Left",
    ArrowRight: "Right",
    Semicolon: ";",
    Equal: "=",
    Comma: ",",
    Minus: "-",
    Period: ".",
    Slash: "/",
    Backquote: "`",
    BracketLeft: "[",
    Backslash: "\\",
    BracketRight: "]",
    Quote: "'",
};
const OWN_NAME =
    /^(F([1-9]|1\d|2[0-4])|Numpad([0-9]|Add|Subtract|Multiply|Divide|Decimal)|Space|Enter|Tab|Insert|Delete|Home|End|PageUp|PageDown|PrintScreen|Pause|ScrollLock)$/;

/** What a key in a letter's place writes when that letter lies elsewhere: not so with Greek or Russian ones. */
const NO_LETTER = /^(\P{L}|\p{Script=Latin}|Dead)$/u;

/** "Ctrl+Shift+F5"; null for a modifier alone and for keys that have no name. */
export function keyName({
    code,
    key: written = "",
    ctrlKey,
    altKey,
    shiftKey,
    metaKey,
}: Pick<KeyboardEvent, "code" | "ctrlKey" | "altKey" | "shiftKey" | "metaKey"> & { key?: string }) {
    // A letter is named for what it writes, wherever the layout puts it; all other keys for their place.
    const letter = written.match(/^[a-z]$/i)?.[0].toUpperCase();
    if (!letter && code.startsWith("Key") && NO_LETTER.test(written)) return null;
    const key =
        letter ??
        code.match(/^(?:Key|Digit)(.)$/)?.[1] ??
        (Object.hasOwn(NAMED, code) ? NAMED[code] : OWN_NAME.test(code) ? code : null);
    if (!key) return null;
    return [ctrlKey && "Ctrl", altKey && "Alt", shiftKey && "Shift", metaKey && "Win", key].filter(Boolean).join("+");
}
