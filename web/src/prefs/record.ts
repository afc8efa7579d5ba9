// The look-and-feel preferences that the page keeps: each field with its default and the values it takes.

import { choice, colour, flag, isObject, own, readRecord, text, whole, type Values } from "./fields";

export const DEFAULT_PALETTE = {
    frame: "#070908",
    page: "#101514",
    panel: "#101514",
    accent: "#2bff6e",
    text: "#f2f5f3",
};
export type Palette = typeof DEFAULT_PALETTE;

const palette = {
    frame: colour(DEFAULT_PALETTE.frame),
    page: colour(DEFAULT_PALETTE.page),
    panel: colour(DEFAULT_PALETTE.panel),
    accent: colour(DEFAULT_PALETTE.accent),
    text: colour(DEFAULT_PALETTE.text),
};

export const PREFS = {
    accessibility: {
        textSize: whole(100, 80, 160),
        zoom: whole(100, 75, 200),
        density: choice("default", "compact", "spacious"),
        groupSpacing: choice("normal", "tight", "wide"),
        chatDisplay: choice("cozy", "compact"),
        contrast: choice("normal", "high"),
        saturation: whole(100, 0, 100),
        reduceMotion: choice("system", "on", "off"),
        underlineLinks: flag(false),
        lineHeight: choice("normal", "relaxed"),
        alwaysFocusRing: flag(false),
        statusMark: choice("square", "round"),
        speaking: choice("edge", "bars", "none"),
        avatars: choice("default", "square", "round"),
    },
    language: {
        language: choice("en", "cs"),
        clock: choice("auto", "12", "24"),
        date: choice("auto", "dmy", "mdy", "ymd"),
        weekStart: choice("auto", "mon", "sun"),
    },
    screen: {
        previews: flag(true),
        attenuate: flag(false),
        attenuation: whole(50, 0, 100),
        stats: flag(false),
        compatible: flag(false),
        leaveVoiceOut: flag(true),
        followClicks: flag(false),
    },
    camera: {
        device: text(300),
        size: choice("hd", "sd", "fhd"),
        fps: choice(30, 15, 24, 60),
        mirror: flag(true),
        startOff: flag(true),
    },
    notifications: {
        popup: {
            accent: colour(""),
            seconds: whole(8, 3, 30),
            overGames: flag(true),
            shape: choice("rounded", "square", "pill"),
            animation: choice("slide", "fade", "pop", "none"),
            position: choice("top-right", "top-left", "bottom-right", "bottom-left"),
        },
    },
    privacy: {
        voiceActivity: flag(true),
        shareActivity: flag(true),
    },
    typing: {
        on: flag(false),
        style: choice("soft", "clicky", "typewriter", "bubbles"),
        volume: whole(60, 0, 100),
    },
    appearance: {
        app: { theme: choice("pexlo", "familiar", "midnight", "ember", "custom"), custom: palette },
        servers: { theme: choice("app", "familiar", "midnight", "ember", "custom"), custom: palette },
        setup: flag(false),
        online: colour(null),
    },
    developer: {
        on: flag(false),
    },
};

export type Prefs = Values<typeof PREFS>;
export type PrefGroup = keyof Prefs;

/** Any JSON value as a whole record: what it lacks or has wrong takes its default. */
export function sanitisePrefs(value: unknown): Prefs {
    return readRecord(PREFS, withPresentAppearance(value));
}

// Earlier versions knew one theme, which was that of the servers.
function withPresentAppearance(value: unknown) {
    const appearance = isObject(value) ? own(value, "appearance") : undefined;
    if (!isObject(appearance) || typeof own(appearance, "theme") !== "string" || own(appearance, "servers")) return value;
    const theme = appearance.theme === "pexlo" ? "app" : appearance.theme;
    return {
        ...(value as object),
        appearance: { ...appearance, servers: { theme, custom: appearance.custom } },
    };
}
