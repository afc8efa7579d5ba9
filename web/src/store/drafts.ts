// What somebody has typed and neither sent nor saved waits for them on this PC, also while its window is closed. It is
// sealed like the conversations: it may hold a secret, and what is removed here stays in the engine's files.

import { onScopeDispose, ref, watch } from "vue";
import { invoke, listen } from "@/bridge";

const PREFIX = "pexlo.draft.";

export const keptDraft = (name: string) => openDraft(name).catch(() => "");

/** All whose names begin so. */
export async function keptDrafts(names: string) {
    const keys = Object.keys(localStorage).filter((key) => key.startsWith(PREFIX + names));
    const texts = await Promise.all(keys.sort().map((key) => keptDraft(key.slice(PREFIX.length))));
    return texts.filter((text, i) => text && localStorage.getItem(keys[i]!)); // else it was thrown away meanwhile
}

async function openDraft(name: string): Promise<string> {
    const sealed = localStorage.getItem(PREFIX + name);
    return (sealed && (await invoke("e2e_open_kept", { sealed }))) || "";
}

let changes = 0;
let forgotten = 0;
const settled = new Map<string, number>(); // the latest change that the storage knows of

/** At every change: nobody knows when the window closes. Without the account's keys nothing is kept. */
export async function keepDraft(name: string, text: string) {
    const change = ++changes;
    const sealed = text && (await invoke("e2e_seal_kept", { text }).catch(() => null));
    // Whoever types faster than it is sealed has the most of it kept all the same.
    if (change <= (settled.get(name) ?? forgotten)) return;
    settled.set(name, change);
    try {
        if (sealed) localStorage.setItem(PREFIX + name, sealed);
        else localStorage.removeItem(PREFIX + name);
    } catch {
        // The storage is full: the text stays for as long as its window.
    }
}

/** Hears the names of those that another window keeps anew or throws away. */
export function whenDraftChanges(hear: (name: string, isKept: boolean) => void) {
    const follow = ({ key, newValue }: StorageEvent) => {
        if (key?.startsWith(PREFIX)) hear(key.slice(PREFIX.length), newValue !== null);
    };
    addEventListener("storage", follow);
    return () => removeEventListener("storage", follow);
}

export function forgetDrafts() {
    forgotten = changes;
    settled.clear();
    for (const key of Object.keys(localStorage)) if (key.startsWith(PREFIX)) localStorage.removeItem(key);
}

/** The text of a field that waits. Other windows that show the same field follow. */
export function useDraft(name: string) {
    const text = ref("");
    let kept: string | null = null; // until it is read
    let reads = 0;

    async function read() {
        const number = ++reads;
        const found = await openDraft(name).catch(() => null);
        if (found === null || number !== reads) return; // without the keys it stays as it is, and is read once they are there
        const typedMeanwhile = kept === null ? text.value : "";
        kept = found;
        text.value = found + typedMeanwhile;
        keep();
    }
    function keep() {
        if (kept === null || text.value === kept) return;
        reads++;
        kept = text.value;
        void keepDraft(name, kept);
    }
    function follow({ key }: StorageEvent) {
        if (key === PREFIX + name) void read();
    }

    watch(text, keep, { flush: "sync" });
    addEventListener("storage", follow);
    const stop = listen("e2e:changed", () => void (kept === null && read()));
    onScopeDispose(() => {
        removeEventListener("storage", follow);
        stop();
    });
    void read();
    return text;
}
