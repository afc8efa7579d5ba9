// One short line at the foot of the window: a new one replaces the old.

import { shallowRef } from "vue";
import { errorText } from "@/text/errors";

export const notice = shallowRef<{ text: string; error: boolean } | null>(null);

let hiding = 0;

export function tell(text: string) {
    show(text, false, 2400);
}

export function tellError(text: string) {
    show(text, true, 6000);
}

/** "Could not save that. Pexlo could not be reached. Check the connection." */
export function tellFailure(failure: unknown, what = "") {
    const text = errorText(failure);
    tellError(what ? `${what} ${text}` : text);
}

export function hideNotice() {
    notice.value = null;
}

function show(text: string, error: boolean, milliseconds: number) {
    clearTimeout(hiding);
    notice.value = { text, error };
    hiding = window.setTimeout(hideNotice, milliseconds);
}
