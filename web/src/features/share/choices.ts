// What the picker gives back, and what it remembers for the next time.

import { ref, watch, type Ref } from "vue";
import type { ShareSource } from "@/bridge";

export interface ShareChoice {
    source: ShareSource;
    /** See quality.ts. */
    quality: string;
    sound: boolean;
}

export const LINES = { "720": "hd", "1080": "fhd", "1440": "qhd" };

export function storedChoices() {
    return {
        fps: stored("fps", "30", "60"),
        lines: stored("lines", "1080", "720", "1440"),
        sound: stored("sound", "1", "0"),
        turnOffAcceleration: stored("turnOffAcceleration", "0", "1"),
    };
}

// The first value stands for everything that is none of them.
function stored<const T extends string>(name: string, ...values: [T, ...T[]]) {
    const key = `pexlo.share.${name}`;
    const choice = ref(values.find((value) => value === localStorage.getItem(key)) ?? values[0]) as Ref<T>;
    const keep = (value: T) => {
        try {
            localStorage.setItem(key, value);
        } catch {
            // The choice holds until the picker closes.
        }
    };
    watch(choice, keep, { flush: "sync" });
    return choice;
}
