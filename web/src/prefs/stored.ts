// Records that all windows share through the page's local storage, where the last write wins.

import { reactive, watch } from "vue";

/** The record as it is now: changing a field stores it, and what another window stores arrives here. */
export function storedRecord<T extends object>(key: string, read: (value: unknown) => T): T {
    const record = reactive(stored()) as T;
    let shared = JSON.stringify(record); // what all windows know

    watch(record, () => {
        // What came from another window is not written back: two windows would answer each other for ever.
        const text = JSON.stringify(record);
        if (text === shared) return;
        shared = text;
        try {
            localStorage.setItem(key, text);
        } catch {
            // The choice holds until the window closes.
        }
    });
    globalThis.addEventListener?.("storage", (event) => {
        if (event.key !== key) return;
        const theirs = stored();
        shared = JSON.stringify(theirs);
        Object.assign(record, theirs);
    });

    function stored() {
        try {
            return read(JSON.parse(localStorage.getItem(key) ?? "null"));
        } catch {
            return read(null);
        }
    }

    return record;
}
