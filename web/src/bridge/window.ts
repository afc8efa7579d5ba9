// The window that this page fills. What fails here is not worth a word to the user.

import { invoke } from "./native";

export type WindowAction = "show" | "minimize" | "maximize" | "fullscreen" | "close";

export function windowControl(action: WindowAction) {
    invoke("window_control", { action }).catch(() => {});
}

export function dragWindow() {
    invoke("plugin:window|start_dragging").catch(() => {});
}

/** For a press on a title line: anywhere but on a control it moves the window. */
export function dragWindowFrom({ button, target }: PointerEvent) {
    if (button === 0 && !(target as Element).closest("button, input, label")) dragWindow();
}

export function setZoom(value: number) {
    invoke("plugin:webview|set_webview_zoom", { value }).catch(() => {});
}
