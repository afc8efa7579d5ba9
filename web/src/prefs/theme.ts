// Colours: every theme is five colours, from which all the variables follow that styles and add-ons read.

import { DEFAULT_PALETTE, type Palette, type Prefs } from "./record";

export interface Theme {
    id: string;
    name: string;
    hint: string;
    /** None: the style sheet's own colours. */
    palette: Palette | null;
    online: string;
}

export const THEMES: Theme[] = [
    {
        id: "pexlo",
        name: "Pexlo",
        hint: "Near-black with the green of the site.",
        palette: null,
        online: "#2bff6e",
    },
    {
        id: "familiar",
        name: "Familiar",
        hint: "The dark greys and blue-purple of Discord.",
        palette: { frame: "#1e1f22", page: "#313338", panel: "#2b2d31", accent: "#5865f2", text: "#dbdee1" },
        online: "#23a55a",
    },
    {
        id: "midnight",
        name: "Midnight",
        hint: "Deep navy with a clear blue.",
        palette: { frame: "#090d1a", page: "#131a2e", panel: "#0e1426", accent: "#4da3ff", text: "#e4ecff" },
        online: "#3ddc84",
    },
    {
        id: "ember",
        name: "Ember",
        hint: "Warm charcoal with an orange glow.",
        palette: { frame: "#120e0c", page: "#1e1815", panel: "#18130f", accent: "#ff8a3d", text: "#f6ece4" },
        online: "#43d17a",
    },
];

const BUILT_IN = THEMES[0]!;

/** Puts the chosen theme on the page's root element. */
export function applyTheme(root: HTMLElement, appearance: Prefs["appearance"], highContrast: boolean) {
    for (const name of ALL_VARIABLES) root.style.removeProperty(name);
    const { theme, custom } = appearance.app;
    const chosen = THEMES.find(({ id }) => id === theme) ?? BUILT_IN;
    const palette = theme === "custom" ? custom : chosen.palette;
    root.dataset.theme = theme;

    if (!palette) {
        root.style.removeProperty("color-scheme");
        root.dataset.scheme = "dark";
        if (appearance.online) setAll(root, onlineVariables(appearance.online));
        return;
    }
    setAll(root, themeVariables(palette, appearance.online ?? chosen.online, highContrast));
    root.dataset.scheme = schemeOf(palette);
    root.style.setProperty("color-scheme", luminance(palette.page) > 0.4 ? "light" : "dark");
}

/** The variables for the servers' views, to be set on their own element; none when they look like the rest. */
export function serversVariables(appearance: Prefs["appearance"], highContrast: boolean): Record<string, string> {
    const own = serversTheme(appearance);
    if (!own?.palette) return {};
    const variables = themeVariables(own.palette, appearance.online ?? own.online, highContrast);
    return Object.fromEntries(
        Object.entries(variables)
            .filter(([name]) => !name.startsWith("--page-"))
            .map(([name, value]) => [name, variables[name.replace("--color-", "--page-")] ?? value]),
    );
}

/** For "data-scheme" on that element: what no theme sets goes by it too. */
export function serversScheme(appearance: Prefs["appearance"]) {
    const palette = serversTheme(appearance)?.palette;
    return palette ? schemeOf(palette) : undefined;
}

function serversTheme({ servers: { theme, custom } }: Prefs["appearance"]): Pick<Theme, "palette" | "online"> | undefined {
    return theme === "custom" ? { palette: custom, online: BUILT_IN.online } : THEMES.find(({ id }) => id === theme);
}

export function themeVariables(palette: Palette, online: string, highContrast: boolean) {
    const { frame, page, panel, accent, text } = palette;
    const inverse = luminance(accent) > 0.32 ? mix(accent, "#000000", 0.9) : "#ffffff";
    return {
        ...steps("--color-surface-", frame, text, { 0: 0, 1: 0.022, 2: 0.049, 3: 0.085 }),
        ...steps("--page-surface-", page, text, { 0: 0, 1: 0.022, 2: 0.049, 3: 0.085 }),
        ...(!highContrast && {
            ...steps("--color-line", frame, text, { "-subtle": 0.078, "": 0.128, "-strong": 0.2 }),
            ...steps("--page-line", page, text, { "-subtle": 0.078, "": 0.128, "-strong": 0.2 }),
            ...steps("--color-carbon-", text, page, { 300: 0.33, 400: 0.49, 500: 0.53 }),
            ...steps("--color-carbon-", frame, text, { 600: 0.22 }),
            ...steps("--color-content-", text, page, { secondary: 0.33, muted: 0.53 }),
        }),
        "--servers-panel": panel,
        "--servers-rail": frame,
        ...steps("--color-carbon-", text, page, { 50: 0, 100: 0.06, 200: 0.17 }),
        ...steps("--color-carbon-", frame, text, { 700: 0.132, 800: 0.072, 900: 0.034, 950: 0 }),
        "--color-content-primary": text,
        "--color-content-inverse": inverse,
        "--color-moss-400": accent,
        ...steps("--color-moss-", accent, "#ffffff", { 50: 0.9, 100: 0.75, 200: 0.51, 300: 0.24 }),
        ...steps("--color-moss-", accent, "#000000", { 500: 0.07, 600: 0.22, 700: 0.38, 800: 0.52, 900: 0.62, 950: 0.78 }),
        ...onlineVariables(online),
        ...textVariables(palette, online, highContrast),
        "--accent-wash": isLight(palette) ? mix(accent, "#ffffff", 0.75) : mix(accent, "#000000", 0.78),
        "--accent-hover": inverse === "#ffffff" ? mix(accent, "#000000", 0.1) : mix(accent, "#ffffff", 0.24),
    } as Record<string, string>;
}

// Palettes are free, and what is written in them has to be read.
function textVariables(palette: Palette, online: string, highContrast: boolean) {
    const { frame, page, accent, text } = palette;
    const surfaces = [mix(frame, text, 0.085), mix(page, text, 0.085)];
    const readable = (colour: string, towards: string, least: number) => {
        for (let share = 0; share < 1; share += 0.05) {
            const mixed = mix(colour, towards, share);
            if (surfaces.every((surface) => contrast(mixed, surface) >= least)) return mixed;
        }
        return towards;
    };
    const strongest = isLight(palette) ? "#000000" : "#ffffff";
    return {
        "--accent-text": readable(mix(accent, strongest, 0.24), strongest, 4.5),
        "--online-text": readable(mix(online, strongest, 0.35), strongest, 4.5),
        "--secondary-text": readable(mix(text, page, highContrast ? 0.08 : 0.33), text, highContrast ? 7 : 5.2),
        "--muted-text": readable(mix(text, page, highContrast ? 0.15 : 0.53), text, highContrast ? 7 : 4.5),
    };
}

function onlineVariables(online: string) {
    return { "--color-online": online, "--color-online-300": mix(online, "#ffffff", 0.35) };
}

function steps(prefix: string, from: string, to: string, shares: Record<string, number>) {
    return Object.fromEntries(Object.entries(shares).map(([name, share]) => [prefix + name, mix(from, to, share)]));
}

export function mix(from: string, to: string, share: number) {
    const [a, b] = [channels(from), channels(to)];
    const mixed = a.map((value, i) => Math.min(255, Math.max(0, Math.round(value + (b[i]! - value) * share))));
    return `#${mixed.map((value) => value.toString(16).padStart(2, "0")).join("")}`;
}

/** A grey page is what its text makes of it. */
const isLight = ({ page, text }: Palette) => luminance(page) > luminance(text);
const schemeOf = (palette: Palette) => (isLight(palette) ? "light" : "dark");

/** How bright a colour is to the eye, from 0 to 1. */
export function luminance(colour: string) {
    const [red, green, blue] = channels(colour).map((value) => {
        const share = value / 255;
        return share <= 0.03928 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
    });
    return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}

function contrast(one: string, other: string) {
    const [light, dark] = [luminance(one), luminance(other)].sort((a, b) => b - a);
    return (light! + 0.05) / (dark! + 0.05);
}

function channels(colour: string) {
    return [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));
}

function setAll(root: HTMLElement, variables: Record<string, string>) {
    for (const [name, value] of Object.entries(variables)) root.style.setProperty(name, value);
}

const ALL_VARIABLES = Object.keys(themeVariables(DEFAULT_PALETTE, DEFAULT_PALETTE.accent, false));
