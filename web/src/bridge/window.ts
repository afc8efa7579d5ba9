// The window that this page fills. What fails here is not worth a word to the user.

import { invoke } from "./native";

export type WindowAction = "minimize" | "maximize" | "fullscreen" | "close";

export function windowControl(action: WindowAction) {
    invoke("window_control", { action }).catch(() => {});
}

export function dragWindow() {
    invoke("plugin:window|start_dragging").catch(() => {});
}

export function setZoom(value: number) {
    invoke("plugin:webview|set_webview_zoom", { value }).catch(() => {});
}
