// Devices and browsers in words that people know them by.

import { Globe, Monitor, Smartphone, Tv } from "lucide-vue-next";

export function deviceIcon(platform: string) {
    if (/tv/i.test(platform)) return Tv;
    return /android|ios|phone/i.test(platform) ? Smartphone : Monitor;
}

const PLATFORMS: Record<string, string> = { WINDOWS: "PC", ANDROID: "Android", IOS: "iOS" };

export function platformName(platform: string) {
    const key = platform.toUpperCase();
    return Object.hasOwn(PLATFORMS, key) ? PLATFORMS[key] : platform;
}

const BROWSERS: [RegExp, string][] = [
    [/Edg\//, "Edge"],
    [/OPR\//, "Opera"],
    [/Firefox\//, "Firefox"],
    [/Chrome\//, "Chrome"],
    [/Safari\//, "Safari"],
];
const SYSTEMS: [RegExp, string][] = [
    [/iPhone|iPad/, "iOS"],
    [/Android/, "Android"],
    [/Windows/, "Windows"],
    [/Mac OS X/, "macOS"],
    [/Linux|X11/, "Linux"],
];

/** "Firefox on Windows" from what the browser says of itself. */
export function browserName(userAgent: string | null | undefined) {
    const named = (names: [RegExp, string][]) => names.find(([sign]) => sign.test(userAgent ?? ""))?.[1];
    const browser = named(BROWSERS) ?? "A browser";
    const system = named(SYSTEMS);
    return system ? `${browser} on ${system}` : browser;
}

export { Globe as browserIcon };
