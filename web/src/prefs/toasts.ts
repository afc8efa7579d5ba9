// How the small windows over a game look and how long they stay; the native side counts the same times.

import { addressKey } from "@/bridge";
import { motionReduced, prefs } from "./index";

export type ToastKind = "friend" | "message" | "clip";

/** In seconds. */
export function toastTime(kind: ToastKind) {
    const { seconds } = prefs.notifications.popup;
    return { friend: seconds, message: seconds + 4, clip: Math.max(2, seconds - 1) }[kind];
}

export function toastLook() {
    const { shape, animation, accent, position } = prefs.notifications.popup;
    return {
        side: addressKey("side") ?? (position === "top-left" ? "left" : "right"), // the first where notes were dragged
        shape,
        animation: motionReduced() ? "none" : animation,
        accent,
    };
}
