// The window that this page fills. What fails here is not worth a word to the user.

import { ref } from "vue";
import { invoke } from "./native";

export type WindowAction = "show" | "minimize" | "maximize" | "fullscreen" | "close";

/** The person has closed it: the page ends at any moment, whatever it is doing. */
export const closing = ref(false);

export function windowControl(action: WindowAction) {
    if (action === "close") closing.value = true;
    invoke("window_control", { action }).catch(() => {});
}

export function dragWindow() {
    invoke("plugin:window|start_dragging").catch(() => {});
}

/** Whether a press on a title line is for something that stands there, and not for the window. */
export const onControl = (target: EventTarget | null) => (target as Element).closest("button, input, label") !== null;

/** For a press on a title line: anywhere but on a control it moves the window. */
export function dragWindowFrom({ button, target }: PointerEvent) {
    if (button === 0 && !onControl(target)) dragWindow();
}

export function setZoom(value: number) {
    invoke("plugin:webview|set_webview_zoom", { value }).catch(() => {});
}
