import type { GameSource, LibraryStatus } from "@/bridge";

export const STORE_NAMES: Record<GameSource, string> = {
    STEAM: "Steam",
    EPIC: "Epic Games",
    GOG: "GOG",
    UBISOFT: "Ubisoft Connect",
    EA: "EA app",
    RIOT: "Riot Games",
    BATTLENET: "Battle.net",
    XBOX: "Xbox",
    MANUAL: "Added by you",
};

export const STATUS_LABELS: Record<LibraryStatus, string> = {
    PLAYING: "Playing",
    PLAYED: "Played",
    COMPLETED: "Completed",
    ON_HOLD: "On hold",
    DROPPED: "Dropped",
    WANT_TO_PLAY: "Want to play",
    IN_LIBRARY: "In library",
    WATCHED: "Watched",
};

/** The service keeps ratings from 1 to 10; people see 0.5 to 5 stars. */
export function halfRating(value: number | null | undefined) {
    return value ? (value / 2).toFixed(1) : "-";
}

/** A name reduced to its letters and digits, so that "Star-Fall II" finds "Starfall II". Marks are vowels in many scripts. */
export function nameKey(name: string) {
    return name
        .toLowerCase()
        .normalize("NFC")
        .replace(/[\u0300-\u036f\p{Variation_Selector}]|[^\p{L}\p{M}\p{N}]/gu, "");
}

/** A text as people type it when they look for it: "Marvel’s™ Brütal" is "marvels brutal". */
export function sought(text: string) {
    return text
        .toLowerCase()
        .normalize("NFD")
        .replace(/[\p{M}'‘’´ʼ™®©]/gu, "")
        .replace(/\s+/g, " ")
        .trim();
}

/** Only the letters and digits of `sought`, for names that people type in any way: "star fall" finds "Star-Fáll". */
export function soughtLetters(text: string) {
    return sought(text).replace(/[^\p{L}\p{N}]/gu, "");
}

/** The program speaks of paths as a game sees them, for whom this PC's own files lie on the drive Z:. */
export function shownPath(path: string) {
    return /^z:\\/i.test(path) ? path.slice(2).replaceAll("\\", "/") : path;
}

/** "1 game", "2 games". */
export function count(number: number, one: string, many = `${one}s`) {
    return `${number.toLocaleString()} ${number === 1 ? one : many}`;
}

/** "640 KB", "4.2 MB", "18 MB", "1.4 GB". */
export function fileSize(bytes: number) {
    if (bytes < 1_000_000) return `${Math.max(1, Math.round(bytes / 1000))} KB`;
    const [amount, unit] = bytes < 999_500_000 ? [bytes / 1e6, "MB"] : [bytes / 1e9, "GB"];
    return `${amount < 10 ? amount.toFixed(1) : Math.round(amount)} ${unit}`;
}

/** The first letters of a name's first two words. */
export function initialsOf(name: string) {
    const words = name.trim().split(/\s+/).slice(0, 2);
    return words
        .map((word) => [...word][0] ?? "")
        .join("")
        .toUpperCase();
}
