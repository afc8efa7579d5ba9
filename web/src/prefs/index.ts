// How Pexlo looks and behaves, the same in all of its windows.

import { watch, watchEffect } from "vue";
import { desktop, invoke } from "@/bridge";
import { setZoom } from "@/bridge/window";
import { followLanguage } from "./dates";
import { sanitisePrefs, type PrefGroup, type Prefs } from "./record";
import { storedRecord } from "./stored";
import { applyTheme } from "./theme";

export { type PrefGroup, type Prefs } from "./record";

/** The preferences as they are now. Changing a field stores and applies it at once, in every window. */
export const prefs: Prefs = storedRecord("pexlo.prefs", sanitisePrefs);

let leastRoom = 0;

let appliedZoom = 100;
const lessMotion = globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");

/**
 * Windows carry their own buttons: large text in a small one must not push them out of it, nor leave three letters of a
 * name. So it stays small enough for "room" letters' heights from side to side.
 */
export function startPrefs(isMainPage: boolean, room = isMainPage ? 28 : 17) {
    leastRoom = room;
    followLanguage(() => prefs.language);
    applyPrefs();
    watch(prefs, applyPrefs);
    lessMotion?.addEventListener("change", applyPrefs);
    addEventListener("resize", fitText);
    if (isMainPage) tellToastStyle();
}

/** For a window in which the other preferences have no place: text of another size would not fit. */
export function followColoursAndMotion() {
    watchEffect(applyColoursAndMotion);
}

/** Back to the defaults: one group, or everything. */
export function resetPrefs(group?: PrefGroup) {
    const defaults = sanitisePrefs(null);
    Object.assign(prefs, group ? { [group]: defaults[group] } : defaults);
}

export function motionReduced() {
    const choice = prefs.accessibility.reduceMotion;
    return choice === "on" || (choice === "system" && (desktop?.reducesMotion || lessMotion?.matches || false));
}

/** Of people's pictures, and of what is drawn around them. */
export function faceCorners() {
    return prefs.accessibility.avatars === "square" ? "18%" : "50%";
}

export function applyPrefs() {
    const root = document.documentElement;
    const looks = prefs.accessibility;
    fitText();
    Object.assign(root.dataset, {
        density: looks.density,
        groupSpacing: looks.groupSpacing,
        chatDisplay: looks.chatDisplay,
        leading: looks.lineHeight,
        statusMark: looks.statusMark,
        speaking: looks.speaking,
        avatars: looks.avatars,
        links: looks.underlineLinks ? "underline" : "plain",
        focusRing: looks.alwaysFocusRing ? "always" : "keyboard",
    });
    root.lang = prefs.language.language;
    applyColoursAndMotion();
    if (looks.zoom !== appliedZoom) {
        appliedZoom = looks.zoom;
        setZoom(looks.zoom / 100);
    }
}

function applyColoursAndMotion() {
    const root = document.documentElement;
    const { contrast, saturation } = prefs.accessibility;
    Object.assign(root.dataset, { contrast, motion: motionReduced() ? "reduced" : "full" });
    root.style.setProperty("--pexlo-saturation", String(saturation / 100));
    root.style.setProperty("--fewer-colours", saturation < 100 ? `saturate(${saturation / 100})` : "none");
    applyTheme(root, prefs.appearance, contrast === "high");
}

// What fits beside each other depends on the text size too, of which a media query knows nothing: styles ask for
// data-room instead, and for data-low.
function fitText() {
    const root = document.documentElement;
    const wanted = prefs.accessibility.textSize * 1.04;
    const most = Math.max(80, innerWidth / leastRoom / 0.16);
    root.style.fontSize = `${Math.round(Math.min(wanted, most) * 10) / 10}%`;
    const letter = Number.parseFloat(getComputedStyle(root).fontSize);
    const width = innerWidth / letter;
    root.dataset.room = width < 45 ? "tight" : width < 66 ? "narrow" : "wide";
    root.toggleAttribute("data-low", innerHeight / letter < 22);
}

// Toasts are windows of their own, which the native side places and takes away.
function tellToastStyle() {
    const popup = () => prefs.notifications.popup;
    watch(
        [() => popup().seconds, () => popup().position === "top-left", () => popup().overGames],
        ([seconds, left, overGames]) => {
            invoke("notification_style_set", { seconds, left, overGames }).catch(() => {});
        },
        { immediate: true },
    );
}
