// What the demonstration remembers while its page is open.

import type { AppStateRecord, GameCard, LibraryGame } from "../records";
import { coverOf } from "./art";
import { GAMES, type DemoGame } from "./games";
import { ME, PEOPLE } from "./people";

const STATES = ["full", "empty", "offline", "loading", "failed", "unpaired", "new", "huge"] as const;

/**
 * full: a lively account (the default). empty: one that has nothing yet. new: one that has not seen the first steps.
 * unpaired: nobody is signed in. offline, failed, loading: the service cannot be reached, refuses, or takes for ever.
 * huge: 5,000 games with long names.
 */
export type DemoState = (typeof STATES)[number];

const asked = new URLSearchParams(location.search).get("demo");
export const demoState: DemoState = STATES.find((state) => state === asked) ?? "full";

const LONG = " of the Forgotten Lighthouse Keepers and Their Remarkably Long and Winding Chronicles of the Sea";
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

export const ago = (minutes: number) => new Date(Date.now() - minutes * MINUTE).toISOString().replace(/\.\d+Z$/, "Z");

export const games: DemoGame[] = demoState === "empty" ? [] : demoState === "huge" ? many(5000) : GAMES;
export const people =
    demoState === "empty"
        ? []
        : demoState === "huge"
          ? Array.from({ length: 20 }, () => PEOPLE)
                .flat()
                .map((one, i) => ({
                    ...one,
                    username: `${one.username}${i}`,
                    displayName:
                        i % 5 ? one.displayName : `${one.displayName} of the Everlasting Northern Lights and All the Seas Below`,
                }))
          : PEOPLE;

function many(count: number): DemoGame[] {
    return Array.from({ length: count }, (_, i) => {
        const game = GAMES[i % GAMES.length]!;
        const round = Math.floor(i / GAMES.length);
        if (!round) return { ...game, title: i % 7 ? game.title : game.title + LONG };
        return {
            ...game,
            slug: `${game.slug}-${round}`,
            title: `${game.title} ${round}${i % 7 ? "" : LONG}`,
            played: game.played && game.played + round,
        };
    });
}

const covers = new Map<string, string>();

/** The cover of a game, by its title in the table: drawn when it is first asked for. */
export function cover(slug: string) {
    const game = GAMES.find((one) => one.slug === slug || slug.startsWith(`${one.slug}-`));
    if (!game) return null;
    if (!covers.has(game.slug)) covers.set(game.slug, coverOf(game));
    return covers.get(game.slug)!;
}

export function cardOf(game: DemoGame): GameCard {
    return {
        slug: game.slug,
        title: game.title,
        coverUrl: cover(game.slug),
        releaseYear: game.year,
        index: Math.round(game.index * 10),
        yourRating: game.rating,
        status: game.status,
        demo: false,
        minutes: game.minutes || null,
    };
}

export const keyOf = (game: DemoGame) => `${game.source}:${game.slug}`;

export function localOf(game: DemoGame): LibraryGame {
    const onSteam = game.source === "STEAM";
    return {
        key: keyOf(game),
        source: game.source!,
        externalId: game.slug,
        name: game.title,
        installed: game.installed,
        minutes: onSteam ? Math.round(game.minutes * 0.6) : game.minutes,
        lastPlayedAt: game.played === null ? null : new Date(Date.now() - game.played * DAY).toISOString(),
        pexlo: cardOf(game),
        lookedUp: true,
        foundOutside: game.source === "MANUAL",
        steamMinutes: onSteam ? game.minutes : null,
        artUrl: null,
        earlierMinutes: 0,
    };
}

const paired = demoState !== "unpaired";

export const app: AppStateRecord = {
    version: "0.36.2",
    paired,
    profile: paired
        ? {
              username: ME.username,
              displayName: ME.displayName,
              avatarUrl: ME.avatarUrl,
              rated: games.filter((game) => game.rating).length,
              library: games.length,
              followers: people.length,
          }
        : null,
    settings: {
        launchAtStartup: true,
        closeToTray: true,
        friendToasts: true,
        messageToasts: true,
        ratePrompts: true,
        sharePresence: true,
        detectOtherGames: true,
        onboarded: demoState !== "new" && paired,
        phoneRemote: false,
        discordPresence: false,
        vaultFill: false,
    },
    playing: null,
    sync: { pending: 0, lastOkAt: ago(3), offline: demoState === "offline" },
    update: { state: "idle", version: null, progress: null, checkedAt: ago(41), message: null },
    epic: { importedAt: demoState === "full" ? ago(3000) : null, games: 5 },
    history: null,
    canImportEpic: true,
};

const handlers = new Map<string, Set<(payload: unknown) => void>>();

export function listeners(event: string) {
    if (!handlers.has(event)) handlers.set(event, new Set());
    return handlers.get(event)!;
}

/** Sends an event to the page, as the native side would. */
export function emit(event: string, payload: unknown = null) {
    for (const handler of [...listeners(event)]) handler(payload);
}
