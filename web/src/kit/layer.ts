// What floats above everything else. An open dialog makes the rest of the page inert, so menus, notices and tips
// belong inside the topmost one.

import { computed, shallowReactive } from "vue";

export const openDialogs = shallowReactive<HTMLElement[]>([]);
// For whoever is not built with the page.
Object.assign(globalThis, { __pexloDialogs: openDialogs });

export const topLayer = computed(() => openDialogs.at(-1) ?? document.body);

export function raise(dialog: HTMLElement) {
    openDialogs.push(dialog);
}

export function lower(dialog: HTMLElement) {
    const at = openDialogs.indexOf(dialog);
    if (at >= 0) openDialogs.splice(at, 1);
}

export type Side = "below" | "above" | "right" | "left";

/** Puts a fixed element beside an anchor, or on the other side where there is no room, and inside the window. */
export function placeBeside(
    element: HTMLElement,
    anchor: DOMRect,
    side: Side,
    gap = 6,
    align: "start" | "center" | "end" = "start",
) {
    const { offsetWidth: width, offsetHeight: height } = element;
    const vertical = side === "below" || side === "above";
    const room = {
        below: innerHeight - anchor.bottom,
        above: anchor.top,
        right: innerWidth - anchor.right,
        left: anchor.left,
    };
    const opposite = { below: "above", above: "below", right: "left", left: "right" } as const;
    const needed = (vertical ? height : width) + gap;
    const chosen = room[side] < needed && room[opposite[side]] > room[side] ? opposite[side] : side;

    const along = (start: number, end: number, size: number) =>
        align === "start" ? start : align === "end" ? end - size : (start + end - size) / 2;
    const left = vertical
        ? along(anchor.left, anchor.right, width)
        : chosen === "right"
          ? anchor.right + gap
          : anchor.left - gap - width;
    const top = vertical
        ? chosen === "below"
            ? anchor.bottom + gap
            : anchor.top - gap - height
        : along(anchor.top, anchor.bottom, height);

    const edge = 8;
    element.style.left = `${Math.max(edge, Math.min(left, innerWidth - width - edge))}px`;
    element.style.top = `${Math.max(edge, Math.min(top, innerHeight - height - edge))}px`;
}
