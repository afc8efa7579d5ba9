// The keyboard's place does not go with the view that is left: it moves to the next one, and is found again on the way back.

import { nextTick, watch, type Ref } from "vue";
import { place, type Place } from "@/store";

export function useKeptFocus(views: Ref<HTMLElement | undefined>) {
    // The way back is remembered for as long as the window stands; a view that went must not stay in memory with it.
    const lastFocused = new WeakMap<Place, WeakRef<HTMLElement>>();

    watch(place, async (now, left) => {
        const focused = document.activeElement;
        if (focused instanceof HTMLElement && views.value?.contains(focused)) lastFocused.set(left, new WeakRef(focused));
        await nextTick();
        if (document.activeElement !== document.body && document.activeElement !== views.value) return;
        const again = lastFocused.get(now)?.deref();
        (again?.isConnected ? again : views.value)?.focus({ preventScroll: true });
    });
}
