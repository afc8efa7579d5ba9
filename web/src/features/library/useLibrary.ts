// The merged library for every view that needs it, made again only when one of its parts has changed.

import { computed, effectScope } from "vue";
import { library, openGame, play } from "@/store";
import { install } from "../shop/shop";
import { mergeLibrary, shopApp, type Entry } from "./entries";

export const entries = effectScope(true).run(() => computed(() => mergeLibrary(library.local, library.shelf, library.shop)))!;

export function openEntry({ card, game, title }: Entry) {
    openGame({ slug: card?.slug, key: game?.key, title });
}

/** The copy on this PC that a press on Play would start. */
export function playableGame({ game, card }: Entry) {
    if (game?.installed) return game;
    return library.local.find((one) => one.installed && one.pexlo && one.pexlo.slug === card?.slug) ?? null;
}

export function playEntry(entry: Entry) {
    const game = playableGame(entry);
    if (game) void play({ key: game.key, name: entry.title });
    else openEntry(entry);
}

/** What the shop can do for a game: install it, bring it up to date, or nothing. */
export function shopAction({ game, card }: Entry) {
    const app = game && shopApp(game.key);
    const row = library.shop.find((one) => one.owned && (one.app === app || one.slug === card?.slug));
    if (!row || row.installed === row.version || row.app === library.installing) return null;
    return { label: row.installed ? "Update" : "Install", run: () => install(row) };
}
