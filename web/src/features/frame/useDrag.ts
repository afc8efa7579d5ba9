// Lifting a slot of the sidebar and putting it elsewhere, or on top of another one.

import { onBeforeUnmount, ref, type Ref } from "vue";

const HOLD = 350;
const ARM = 150;
const STILL = 6; // pixels that a held pointer may tremble
const AWAY = 24; // and that a slow or unsteady hand may move what it only wants to press
const MIDDLE = { from: 0.34, to: 0.66 };

interface Options {
    /** The element whose descendants with data-slot are the slots, in the order in which they stand. */
    area: Ref<HTMLElement | undefined>;
    /** Whether the one can be put on the other, which makes a folder. */
    canJoin: (lifted: string, target: string) => boolean;
    move: (lifted: string, target: string) => void;
    join: (lifted: string, target: string) => void;
}

export function useDrag({ area, canJoin, move, join }: Options) {
    const lifted = ref<string | null>(null);
    const armed = ref<string | null>(null);
    let aimed: string | null = null;
    let held: { key: string; x: number; y: number } | null = null;
    let lifting = 0;
    let arming = 0;
    let justDragged = false;

    function press(event: PointerEvent, key: string) {
        if (event.button !== 0) return;
        justDragged = false;
        held = { key, x: event.clientX, y: event.clientY };
        lifting = window.setTimeout(() => (lifted.value = key), HOLD);
        addEventListener("pointermove", follow);
        addEventListener("pointerup", release);
        addEventListener("pointercancel", stop);
    }

    function follow({ clientX, clientY }: PointerEvent) {
        if (!lifted.value) {
            if (Math.hypot(clientX - held!.x, clientY - held!.y) > STILL) stop();
            return;
        }
        justDragged ||= Math.hypot(clientX - held!.x, clientY - held!.y) > AWAY;
        const elements = [...area.value!.querySelectorAll<HTMLElement>("[data-slot]")];
        const under = elements.find((element) => {
            const { top, bottom } = element.getBoundingClientRect();
            return clientY >= top && clientY < bottom;
        });
        const key = under?.dataset.slot;
        if (!under || !key || key === lifted.value) return aim(null);

        const { top, height } = under.getBoundingClientRect();
        const share = (clientY - top) / height;
        if (share > MIDDLE.from && share < MIDDLE.to) return aim(canJoin(lifted.value, key) ? key : null);
        aim(null);
        const below = elements.indexOf(under) > elements.findIndex(({ dataset }) => dataset.slot === lifted.value);
        if (below ? share >= MIDDLE.to : share <= MIDDLE.from) move(lifted.value, key);
    }

    function aim(key: string | null) {
        if (key === aimed) return;
        clearTimeout(arming);
        aimed = key;
        armed.value = null;
        if (key) arming = window.setTimeout(() => (armed.value = key), ARM);
    }

    function release() {
        const [from, onto] = [lifted.value, armed.value];
        stop();
        setTimeout(() => (justDragged = false)); // its click comes at once, if any
        if (from && onto) join(from, onto);
    }

    function stop() {
        clearTimeout(lifting);
        aim(null);
        lifted.value = null;
        held = null;
        removeEventListener("pointermove", follow);
        removeEventListener("pointerup", release);
        removeEventListener("pointercancel", stop);
    }

    /** The click that ends a drag is none. */
    function endsDrag() {
        const ends = justDragged;
        justDragged = false;
        return ends;
    }

    onBeforeUnmount(stop);
    return { lifted, armed, press, endsDrag };
}
