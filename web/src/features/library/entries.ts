// The library as one list: the games on this PC, those on the service's shelf, and those owned in the shop.

import type { GameCard, GameSource, LibraryGame, OfferRow } from "@/bridge";
import { nameKey } from "@/text/labels";
import { isTestGame } from "@/text/pictures";

/** A launcher, or the service itself. */
export type EntrySource = GameSource | "PEXLO";

export interface Entry {
    key: string;
    title: string;
    game: LibraryGame | null;
    card: GameCard | null;
    minutes: number;
    lastPlayedAt: string | null;
    installed: boolean;
    /** Where the installed copy, or else the first one, comes from. */
    source: EntrySource | null;
    sources: EntrySource[];
}

export const SOURCES: { id: EntrySource; label: string; short: string }[] = [
    { id: "STEAM", label: "Steam", short: "Steam" },
    { id: "EPIC", label: "Epic Games", short: "Epic" },
    { id: "GOG", label: "GOG", short: "GOG" },
    { id: "UBISOFT", label: "Ubisoft Connect", short: "Ubisoft" },
    { id: "EA", label: "EA app", short: "EA" },
    { id: "RIOT", label: "Riot Games", short: "Riot" },
    { id: "BATTLENET", label: "Battle.net", short: "Battle.net" },
    { id: "XBOX", label: "Xbox", short: "Xbox" },
    { id: "MANUAL", label: "Other (.exe)", short: "This PC" },
    { id: "PEXLO", label: "Only on Pexlo", short: "Pexlo" },
];

const SHOP_KEY = "MANUAL:pexlo-store-";

/** The shop's app that a game on this PC was installed from, or null. */
export function shopApp(key: string) {
    return key.startsWith(SHOP_KEY) ? key.slice(SHOP_KEY.length) : null;
}

export function mergeLibrary(local: LibraryGame[], shelf: GameCard[], shop: OfferRow[]): Entry[] {
    const shelfBySlug = new Map(shelf.map((card) => [card.slug, card]));
    const shopByApp = new Map(shop.map((row) => [row.app, row]));
    const bySlug = new Map<string, Entry>();
    const entries: Entry[] = [];

    for (const game of local) {
        const card = cardOf(game, shelfBySlug, shopByApp);
        const entry = entryOf(game, card);
        const same = card && bySlug.get(card.slug);
        if (same) {
            join(same, entry);
        } else {
            entries.push(entry);
            if (card) bySlug.set(card.slug, entry);
        }
    }

    // A game that the service did not recognise may still bear the name of one on the shelf.
    const byName = new Map<string, GameCard>();
    for (const card of shelf) {
        const key = nameKey(card.title);
        if (key && !bySlug.has(card.slug) && !byName.has(key)) byName.set(key, card);
    }
    for (const entry of entries) {
        const card = entry.card ? undefined : byName.get(nameKey(entry.title));
        if (!card || bySlug.has(card.slug)) continue;
        Object.assign(entry, { card, title: card.title });
        bySlug.set(card.slug, entry);
    }

    const all = joinSameNames(entries);
    for (const entry of all) entry.minutes = Math.max(entry.minutes, entry.card?.minutes ?? 0);
    const keys = new Set(all.map(({ key }) => key));

    for (const card of shelf) {
        if (bySlug.has(card.slug)) continue;
        const entry = entryWithoutGame(card, null);
        bySlug.set(card.slug, entry);
        all.push(entry);
    }
    for (const row of shop) {
        if (row.owned && !bySlug.has(row.slug) && !keys.has(SHOP_KEY + row.app))
            all.push(entryWithoutGame(cardOfShop(row), "PEXLO"));
    }
    return all;
}

function cardOf(game: LibraryGame, shelf: Map<string, GameCard>, shop: Map<string, OfferRow>) {
    if (game.pexlo) return shelf.get(game.pexlo.slug) ?? game.pexlo;
    const row = shop.get(shopApp(game.key) ?? "");
    return row ? (shelf.get(row.slug) ?? cardOfShop(row)) : null;
}

function cardOfShop({ slug, title, coverUrl }: OfferRow): GameCard {
    return { slug, title, coverUrl, releaseYear: null, index: null, yourRating: null, status: null, demo: false, minutes: null };
}

function entryOf(game: LibraryGame, card: GameCard | null): Entry {
    const source = shopApp(game.key) ? "PEXLO" : game.source;
    return {
        key: game.key,
        title: isTestGame(game) ? "Spacewar" : (card?.title ?? game.name),
        game,
        card,
        minutes: minutesOf(game),
        lastPlayedAt: game.lastPlayedAt,
        installed: game.installed,
        source,
        sources: [source],
    };
}

function entryWithoutGame(card: GameCard, source: EntrySource | null): Entry {
    return {
        key: `pexlo:${card.slug}`,
        title: card.title,
        game: null,
        card,
        minutes: card.minutes ?? 0,
        lastPlayedAt: null,
        installed: false,
        source,
        sources: source ? [source] : [],
    };
}

/** Steam counts its own hours; for the others those from before Pexlo come on top of the counted ones. */
export function minutesOf({ steamMinutes, minutes, earlierMinutes }: LibraryGame) {
    return steamMinutes === null ? minutes + earlierMinutes : Math.max(steamMinutes, minutes);
}

function join(entry: Entry, other: Entry) {
    entry.minutes += other.minutes;
    if ((other.lastPlayedAt ?? "") > (entry.lastPlayedAt ?? "")) entry.lastPlayedAt = other.lastPlayedAt;
    // The copy that can be played is the one that the entry opens.
    if (other.installed && !entry.installed) Object.assign(entry, { source: other.source, game: other.game });
    entry.installed ||= other.installed;
    entry.sources = [...new Set([...entry.sources, ...other.sources])];
}

function joinSameNames(entries: Entry[]) {
    const byName = new Map<string, Entry>();
    return entries.filter((entry) => {
        const key = entry.card ? "" : nameKey(entry.title);
        const first = key && byName.get(key);
        if (first) join(first, entry);
        else if (key) byName.set(key, entry);
        return !first;
    });
}
