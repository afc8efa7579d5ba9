// Menus, from a button or a right click. They live outside the component that opens them.

import { h, ref, render, type Component } from "vue";
import { topLayer } from "./layer";
import MenuPanel from "./MenuPanel.vue";

export interface MenuItem {
    label: string;
    icon?: Component;
    hint?: string;
    /** Set for one of several choices, or a choice that is on or off. */
    checked?: boolean;
    danger?: boolean;
    disabled?: boolean;
    run: () => void;
}
export type MenuEntry = MenuItem | "line" | { heading: string };

let closeOpenMenu = () => {};

export function closeMenu() {
    closeOpenMenu();
}

/** Opens a menu at a button or at the pointer; resolves when it has closed. */
export function openMenu(at: HTMLElement | MouseEvent, entries: MenuEntry[]) {
    closeOpenMenu();
    const before = document.activeElement;
    const place = at instanceof HTMLElement ? at.getBoundingClientRect() : placeOf(at);
    const holder = document.createElement("div");
    holder.style.display = "contents"; // a box with a filter, as a dialog's parts have, would move the menu
    topLayer.value.append(holder);

    return new Promise<void>((resolve) => {
        const close = () => {
            if (!holder.isConnected) return;
            closeOpenMenu = () => {};
            const hadFocus = holder.contains(document.activeElement);
            render(null, holder);
            holder.remove();
            if (hadFocus && before instanceof HTMLElement) before.focus({ preventScroll: true });
            resolve();
        };
        closeOpenMenu = close;
        render(h(MenuPanel, { entries, place, onClose: close }), holder);
    });
}

// The menu key and Shift+F10 raise the event too, with the pointer's place at a corner of the element or at 0, 0.
function placeOf(event: MouseEvent) {
    event.preventDefault();
    const element = event.target as Element;
    if (event.detail === 0 && event.button !== 2) {
        const { left, top, width, height } = element.getBoundingClientRect();
        return new DOMRect(left + width / 2, top + height / 2, 0, 0);
    }
    return new DOMRect(event.clientX, event.clientY, 0, 0);
}

/** What a button needs to open a menu: bind it to the element. */
export function useMenuButton(entries: () => (() => MenuEntry[]) | undefined) {
    const open = ref(false);
    const attributes = {
        get "aria-haspopup"() {
            return entries() && ("menu" as const);
        },
        get "aria-expanded"() {
            return entries() && open.value;
        },
        async onClick(event: MouseEvent) {
            const make = entries();
            if (!make) return;
            open.value = true;
            await openMenu(event.currentTarget as HTMLElement, make());
            open.value = false;
        },
    };
    return attributes;
}
