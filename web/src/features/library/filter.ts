// Which games of the library show, and in which order.

import { computed, ref, watch } from "vue";
import type { GameSource } from "@/bridge";
import { choice, readRecord, type Values } from "@/prefs/fields";
import { storedRecord } from "@/prefs/stored";
import { profile } from "@/store";
import { sought } from "@/text/labels";
import { SOURCES, type Entry } from "./entries";

export const ORDERS = [
    { id: "recent", label: "Recently played" },
    { id: "most", label: "Most played" },
    { id: "name", label: "A to Z" },
] as const;

export const SHOWS = [
    { id: "all", label: "All" },
    { id: "played", label: "Played" },
    { id: "unrated", label: "Not rated yet" },
    { id: "missing", label: "Not on Pexlo" },
] as const;

/** Launchers only: what comes from the service itself is no choice. */
export const PLATFORMS = SOURCES.filter(({ id }) => id !== "PEXLO") as { id: GameSource; label: string }[];

const FIELDS = {
    order: choice("recent", "most", "name"),
    show: choice("all", "played", "unrated", "missing"),
    platform: choice("ALL", ...PLATFORMS.map(({ id }) => id)),
};

export type Choices = Values<typeof FIELDS>;
export type Filter = Choices & { query: string };

export const readChoices = (value: unknown): Choices => readRecord(FIELDS, value);

/** What the user has chosen, kept for next time; the text they look for is not. */
export const choices = storedRecord("pexlo.library.filter", readChoices);
export const query = ref("");
// Nor for another account on this PC.
watch(
    () => profile.value?.username,
    () => (query.value = ""),
);
export const filter = computed<Filter>(() => ({ ...choices, query: query.value }));

export function resetFilter() {
    Object.assign(choices, readChoices(null));
    query.value = "";
}

export function isFiltered({ show, platform, query }: Filter) {
    return show !== "all" || platform !== "ALL" || query.trim() !== "";
}

export function filterEntries(entries: Entry[], { show, platform, query }: Omit<Filter, "order">) {
    const text = sought(query);
    return entries.filter(
        (entry) => shows(entry, show) && comesFrom(entry, platform) && (!text || sought(entry.title).includes(text)),
    );
}

export function shows({ minutes, card, game }: Entry, show: Filter["show"]) {
    if (show === "played") return minutes > 0;
    if (show === "unrated") return minutes > 0 && card !== null && !card.yourRating;
    if (show === "missing") return card === null && game !== null && game.lookedUp;
    return true;
}

export function comesFrom({ sources }: Entry, platform: Filter["platform"]) {
    return platform === "ALL" || sources.includes(platform);
}

const names = new Intl.Collator(undefined, { numeric: true });

export function sortEntries(entries: Entry[], order: Filter["order"]) {
    const byName = (a: Entry, b: Entry) => names.compare(a.title, b.title);
    const byMinutes = (a: Entry, b: Entry) => b.minutes - a.minutes;
    const byTime = (a: Entry, b: Entry) =>
        Number((b.lastPlayedAt ?? "") > (a.lastPlayedAt ?? "")) - Number((b.lastPlayedAt ?? "") < (a.lastPlayedAt ?? ""));
    const orders: Record<Filter["order"], (a: Entry, b: Entry) => number> = {
        name: byName,
        most: (a, b) => byMinutes(a, b) || byTime(a, b) || byName(a, b),
        recent: (a, b) => byTime(a, b) || byMinutes(a, b) || byName(a, b),
    };
    return [...entries].sort(orders[order]);
}
