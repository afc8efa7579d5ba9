// Which games of the library show, and in which order.

import { reactive, watch } from "vue";
import type { GameSource } from "@/bridge";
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

export interface Filter {
    order: (typeof ORDERS)[number]["id"];
    show: (typeof SHOWS)[number]["id"];
    platform: GameSource | "ALL";
    query: string;
}

const KEY = "pexlo.library.filter";

export const NO_FILTER: Filter = { order: "recent", show: "all", platform: "ALL", query: "" };

export function sanitiseFilter(value: unknown): Filter {
    const from = (typeof value === "object" && value !== null ? value : {}) as Partial<Record<keyof Filter, unknown>>;
    const known = <T extends string>(choices: readonly { id: T }[], chosen: unknown, initial: T) =>
        choices.find(({ id }) => id === chosen)?.id ?? initial;
    return {
        order: known(ORDERS, from.order, "recent"),
        show: known(SHOWS, from.show, "all"),
        platform: known<Filter["platform"]>(PLATFORMS, from.platform, "ALL"),
        query: "",
    };
}

export const filter = reactive(stored());

watch(
    () => [filter.order, filter.platform, filter.show],
    ([order, platform, show]) => {
        try {
            localStorage.setItem(KEY, JSON.stringify({ order, platform, show }));
        } catch {
            // It holds until the window closes.
        }
    },
);

function stored() {
    try {
        return sanitiseFilter(JSON.parse(localStorage.getItem(KEY) ?? "null"));
    } catch {
        return sanitiseFilter(null);
    }
}

export function isFiltered({ show, platform, query }: Filter) {
    return show !== "all" || platform !== "ALL" || query.trim() !== "";
}

export function filterEntries(entries: Entry[], { show, platform, query }: Filter) {
    const text = query.trim().toLowerCase();
    return entries.filter(
        (entry) => shows(entry, show) && comesFrom(entry, platform) && (!text || entry.title.toLowerCase().includes(text)),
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
    const byMinutes = (a: Entry, b: Entry) => b.minutes - a.minutes;
    const byTime = (a: Entry, b: Entry) => Number((b.lastPlayedAt ?? "") > (a.lastPlayedAt ?? "")) - Number((b.lastPlayedAt ?? "") < (a.lastPlayedAt ?? ""));
    const orders: Record<Filter["order"], (a: Entry, b: Entry) => number> = {
        name: (a, b) => names.compare(a.title, b.title),
        most: (a, b) => byMinutes(a, b) || byTime(a, b),
        recent: (a, b) => byTime(a, b) || byMinutes(a, b),
    };
    return [...entries].sort(orders[order]);
}
