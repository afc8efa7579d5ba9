// A short text that appears beside a control when the pointer or the keyboard rests on it.

import type { Directive } from "vue";
import { placeBeside, topLayer, type Side } from "./layer";

const PAUSE = 450;

let bubble: HTMLElement | null = null;
let waiting = 0;

// A control that went away under the pointer, with its view or by scrolling, gets no event of its own.
const gone = new IntersectionObserver((seen) => seen.at(-1)!.isIntersecting || hide());

const texts = new WeakMap<Element, string>();

/** v-tip="text"; v-tip:right="text" for a side other than below. */
export const vTip: Directive<HTMLElement, string | null | undefined> = {
    mounted(element, { value, arg }) {
        texts.set(element, value ?? "");
        const side = (arg as Side | undefined) ?? "below";
        element.addEventListener("pointerenter", (event) => event.pointerType === "mouse" && soon(element, side));
        element.addEventListener("focus", () => element.matches(":focus-visible") && soon(element, side));
        for (const end of ["pointerleave", "pointerdown", "blur", "keydown"]) element.addEventListener(end, hide);
    },
    updated(element, { value }) {
        texts.set(element, value ?? "");
    },
    beforeUnmount: hide,
};

function soon(element: HTMLElement, side: Side) {
    hide();
    waiting = window.setTimeout(() => {
        const text = texts.get(element);
        if (!text || !element.isConnected) return;
        bubble = document.createElement("div");
        bubble.className = "tip";
        bubble.ariaHidden = "true";
        bubble.textContent = text;
        topLayer.value.append(bubble);
        gone.observe(element);
        placeBeside(bubble, element.getBoundingClientRect(), side, 8, "center");
    }, PAUSE);
}

function hide() {
    clearTimeout(waiting);
    bubble?.remove();
    bubble = null;
    gone.disconnect();
}
