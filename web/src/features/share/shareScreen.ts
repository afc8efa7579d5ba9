// Sharing for add-ons: the picker and the opening in one call.

import { h, render } from "vue";
import type { ShareChoice } from "./choices";
import { openShare } from "./openShare";
import { frameRateOf, linesOf } from "./quality";
import SharePicker from "./SharePicker.vue";

let cancelOpenPicker = () => {};

/** None when the person has chosen nothing. */
export async function shareScreen(options?: { qhd?: boolean }) {
    const choice = await pick(options?.qhd !== false);
    if (!choice) return null;
    const { stream, sound, carry, stop } = await openShare(choice);
    const { source, quality } = choice;
    return { stream, label: source.title, fps: frameRateOf(quality), lines: linesOf(quality), sound, carry, stop };
}

function pick(qhd: boolean) {
    cancelOpenPicker();
    const holder = document.createElement("div");
    return new Promise<ShareChoice | null>((resolve) => {
        const close = (choice: ShareChoice | null) => {
            render(null, holder);
            resolve(choice);
        };
        cancelOpenPicker = () => close(null);
        render(h(SharePicker, { qhd, onChoose: close, onCancel: () => close(null) }), holder);
    });
}
