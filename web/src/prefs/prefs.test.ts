import { afterEach, expect, it } from "vitest";
import { followLanguage, localeOf } from "./dates";
import { keyBindings, keyName, sanitiseKeys, setGlobalKey, setShortcut } from "./keys";
import { DEFAULT_PALETTE, sanitisePrefs } from "./record";
import { luminance, mix, serversVariables, themeVariables, THEMES } from "./theme";

const { toLocaleString, toLocaleDateString, toLocaleTimeString } = Date.prototype;
afterEach(() => void Object.assign(Date.prototype, { toLocaleString, toLocaleDateString, toLocaleTimeString }));

it.each([
    [{ accessibility: { textSize: 200 } }, (p: Prefs) => p.accessibility.textSize, 160],
    [{ accessibility: { textSize: 79.6 } }, (p: Prefs) => p.accessibility.textSize, 80],
    [{ accessibility: { textSize: "big" } }, (p: Prefs) => p.accessibility.textSize, 100],
    [{ camera: { fps: 25 } }, (p: Prefs) => p.camera.fps, 30],
    [{ notifications: { popup: { accent: "#ABCDEF" } } }, (p: Prefs) => p.notifications.popup.accent, "#abcdef"],
    [{ notifications: { popup: { accent: "red" } } }, (p: Prefs) => p.notifications.popup.accent, ""],
    [{ appearance: { online: "green" } }, (p: Prefs) => p.appearance.online, null],
    [
        { appearance: { app: { custom: { text: "#FFFFFF" } } } },
        (p: Prefs) => p.appearance.app.custom,
        { ...DEFAULT_PALETTE, text: "#ffffff" },
    ],
    [{ appearance: { theme: "pexlo" } }, (p: Prefs) => p.appearance.servers.theme, "app"],
    [{ appearance: { theme: "ember" } }, (p: Prefs) => [p.appearance.app.theme, p.appearance.servers.theme], ["pexlo", "ember"]],
    [["not", "a", "record"], (p: Prefs) => p, sanitisePrefs(null)],
])("stored preferences %j read soundly", (stored, read, expected) => {
    expect(read(sanitisePrefs(stored))).toEqual(expected);
});
type Prefs = ReturnType<typeof sanitisePrefs>;

it("makes all colours of a theme from five", () => {
    const midnight = { frame: "#090d1a", page: "#131a2e", panel: "#0e1426", accent: "#4da3ff", text: "#e4ecff" };
    const variables = themeVariables(midnight, "#3ddc84", false);
    expect(variables).toMatchObject({
        "--color-surface-0": "#090d1a",
        "--page-line": mix("#131a2e", "#e4ecff", 0.128),
        "--color-moss-400": "#4da3ff",
        "--color-content-inverse": mix("#4da3ff", "#000000", 0.9),
        "--servers-panel": "#0e1426",
    });
    expect(themeVariables({ ...midnight, accent: "#5865f2" }, "#3ddc84", false)["--color-content-inverse"]).toBe("#ffffff");
    expect(luminance("#ffffff")).toBeCloseTo(1);
});

it("leaves lines and quiet texts to the style sheet in high contrast", () => {
    const names = Object.keys(themeVariables(DEFAULT_PALETTE, "#2bff6e", true));
    expect(names).not.toContain("--color-line");
    expect(names).not.toContain("--color-content-secondary");
    expect(names).toContain("--color-surface-3");
});

it("gives the servers' views the surfaces of the page", () => {
    const appearance = sanitisePrefs({ appearance: { servers: { theme: "midnight" }, app: {} } }).appearance;
    const variables = serversVariables(appearance, false);
    expect(variables["--color-surface-0"]).toBe("#131a2e");
    expect(variables["--servers-rail"]).toBe("#090d1a");
    expect(Object.keys(variables).some((name) => name.startsWith("--page-"))).toBe(false);
    expect(serversVariables(sanitisePrefs(null).appearance, false)).toEqual({});
});

it("writes dates as chosen, else as the language does", () => {
    const language = sanitisePrefs(null).language;
    expect(localeOf(language)).toBeUndefined();
    expect(localeOf({ ...language, language: "cs" })).toBe("cs-CZ");
    expect(localeOf({ ...language, language: "cs", date: "dmy" })).toBe("en-GB");
});

it.each([
    ["dmy", "5 May 2026", "5 May", "May 2026", "05/05/2026, 13:08:00"],
    ["mdy", "May 5, 2026", "May 5", "May 2026", "5/5/2026, 13:08:00"],
    ["ymd", "2026 May 5", "May 5", "2026 May", "2026-05-05, 13:08:00"],
])("writes a date in English words and in the order %s", (date, whole, day, month, withTime) => {
    const { language } = sanitisePrefs({ language: { date, clock: "24" } });
    followLanguage(() => language);
    const time = new Date(2026, 4, 5, 13, 8);
    expect([
        time.toLocaleDateString(undefined, { day: "numeric", month: "short", year: "numeric" }),
        time.toLocaleDateString(undefined, { day: "numeric", month: "long" }),
        time.toLocaleDateString([], { month: "short", year: "numeric" }),
        time.toLocaleString(),
    ]).toEqual([whole, day, month, withTime]);
});

it("leaves a clock that is like the system alone, whatever the order of dates", () => {
    const time = new Date(2026, 4, 5, 13, 8);
    const texts = ["auto", "dmy", "mdy", "ymd"].map((date) => {
        const { language } = sanitisePrefs({ language: { date } });
        followLanguage(() => language);
        return [time.toLocaleTimeString(), time.toLocaleString().includes("13:08")];
    });
    expect(new Set(texts.map(String)).size).toBe(1);
});

it.each([
    [{ code: "F5", ctrlKey: true, shiftKey: true }, "Ctrl+Shift+F5"],
    [{ code: "KeyK", ctrlKey: true }, "Ctrl+K"],
    [{ code: "Period", ctrlKey: true }, "Ctrl+."],
    [{ code: "KeyY", key: "z" }, "Z"],
    [{ code: "KeyM", key: "," }, null],
    [{ code: "KeyI", key: "ı" }, null],
    [{ code: "KeyV", key: "м" }, "V"],
    [{ code: "ShiftLeft", shiftKey: true }, null],
    [{ code: "toString" }, null],
])("the press %j is named %s", (press, name) => {
    expect(keyName({ ctrlKey: false, altKey: false, shiftKey: false, metaKey: false, ...press })).toBe(name);
});

it("reads stored keys soundly", () => {
    const keys = sanitiseKeys({
        mute: "F9",
        leave: 4,
        release: 99999,
        window: { search: "Ctrl+J", places: "x".repeat(61), library: "Shift+Tab", clips: "F2", back: "" },
    });
    expect(keys).toMatchObject({
        mute: "F9",
        leave: "",
        release: 2000,
        window: { search: "Ctrl+J", places: "Ctrl+.", library: "", clips: "F2", back: "" },
    });
});

it.each([
    ...THEMES.flatMap(({ id, palette, online }) => (palette ? [{ id, palette, online }] : [])),
    {
        id: "a light one",
        palette: { frame: "#e6e9ec", page: "#f7f8fa", panel: "#ffffff", accent: "#9ad0ff", text: "#1c2126" },
        online: "#2bff6e",
    },
    {
        id: "a grey one",
        palette: { frame: "#8e98a1", page: "#9aa4ad", panel: "#8c96a0", accent: "#103060", text: "#000000" },
        online: "#2bff6e",
    },
])(
    "$id: quiet and coloured texts can be read on every surface, and quiet ones better in high contrast",
    ({ palette, online }) => {
        const leastContrast = (highContrast: boolean, ...texts: string[]) => {
            const variables = themeVariables(palette, online, highContrast);
            const contrasts = texts.flatMap((text) =>
                ["--page-surface-0", "--page-surface-3", "--color-surface-0", "--color-surface-3"].map((surface) => {
                    const [light, dark] = [variables[text]!, variables[surface]!].map(luminance).sort((a, b) => b - a);
                    return (light! + 0.05) / (dark! + 0.05);
                }),
            );
            return Math.min(...contrasts);
        };
        const quiet = ["--secondary-text", "--muted-text"];
        expect(leastContrast(false, ...quiet, "--accent-text", "--online-text")).toBeGreaterThanOrEqual(4.5);
        expect(leastContrast(true, ...quiet)).toBeGreaterThan(leastContrast(false, ...quiet));
    },
);

it("writes a chat's times by the chosen clock", () => {
    const { language } = sanitisePrefs({ language: { clock: "12" } });
    followLanguage(() => language);
    const time = () => new Date(2026, 0, 1, 0, 5).toLocaleTimeString(undefined, { hour: "2-digit", minute: "2-digit" });
    expect(time()).toMatch(/^12:05\sAM$/);
    language.clock = "24";
    expect(time()).toBe("00:05");
});

it("takes a key from whatever had it", () => {
    setShortcut("library", "Ctrl+K");
    expect([keyBindings.window.library, keyBindings.window.search]).toEqual(["Ctrl+K", ""]);
    setShortcut("library", "Ctrl+K");
    setShortcut("friends", "");
    expect(keyBindings.window).toMatchObject({ library: "Ctrl+K", friends: "", servers: "" });

    setGlobalKey("mute", "Ctrl+K");
    expect([keyBindings.mute, keyBindings.window.library]).toEqual(["Ctrl+K", ""]);
    setGlobalKey("ptt", "Ctrl+K");
    setShortcut("search", "Ctrl+K");
    expect([keyBindings.mute, keyBindings.ptt, keyBindings.window.search]).toEqual(["", "", "Ctrl+K"]);

    setGlobalKey("ptt", "M");
    setGlobalKey("mute", "M"); // which is refused
    expect(keyBindings.ptt).toBe("M");
    setGlobalKey("mute", "F8");
    setGlobalKey("ptt", "F8");
    expect([keyBindings.mute, keyBindings.ptt]).toEqual(["", "F8"]);
});
