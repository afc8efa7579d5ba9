// The games that somebody wants, and what they cost.

import * as is from "../server/checks.mjs";
import { chance } from "../demonstration/world.mjs";
import { gameLine, gameOf } from "./games.mjs";
import { refuse } from "../server/http.mjs";
import { now } from "../world.mjs";

export const wishlist = {
    "GET A/app/wishlist": list,
    "POST A/app/wishlist/seen": ({ me }) => void (me.wishlist.seenAt = Date.now()),
    "POST A/app/wishlist/import/steam": () => ({ found: 0, added: 0, already: 0, unknown: 0 }),
    "GET A/app/wishlist/settings": ({ me }) => me.wishlist.settings,
    "PUT A/app/wishlist/settings": ({ me, body }) =>
        Object.assign(me.wishlist.settings, is.checked(body, { sales: is.maybe(is.truth), releases: is.maybe(is.truth) })),
    "GET A/app/wishlist/games/{slug}": ({ world, me, path }) => entry(world, me, gameOf(world, path.slug)),
    "PUT A/app/wishlist/games/{slug}": want,
    "DELETE A/app/wishlist/games/{slug}": ({ me, path }) => void delete me.wishlist.games[path.slug],
    "PUT A/app/wishlist/games/{slug}/target": setTarget,
};

/** A game's price today: some are cheaper, one is not out yet, and a few cost nothing. */
function priceOf(game) {
    const full = [0, 999, 1499, 1999, 2499, 3999][Math.floor(6 * chance(game.slug, "price"))];
    const discount =
        full > 0 && chance(game.slug, "sale") < 0.3 ? [20, 40, 50][Math.floor(3 * chance(game.slug, "discount"))] : 0;
    return { priceCents: Math.round((full * (100 - discount)) / 100), fullCents: full, discount, currency: "EUR" };
}

function entry(world, me, game) {
    const wanted = me.wishlist.games[game.slug];
    return {
        ...gameLine(world, game),
        ...priceOf(game),
        released: game.year !== 2025,
        releaseDate: game.year && `${game.year + (game.year === 2025 ? 2 : 0)}-09-18`,
        wanted: Boolean(wanted),
        addedAt: wanted ? now(wanted.at) : null,
        targetCents: wanted?.targetCents ?? null,
    };
}

function list({ world, me }) {
    const items = Object.keys(me.wishlist.games).map((slug) => entry(world, me, gameOf(world, slug)));
    return {
        items,
        onSale: items.filter(({ discount }) => discount > 0).length,
        unseen: items.filter(({ addedAt, discount }) => discount > 0 && Date.parse(addedAt) > me.wishlist.seenAt).length,
    };
}

function want({ world, me, path }) {
    const game = gameOf(world, path.slug);
    me.wishlist.games[game.slug] ??= { at: Date.now(), targetCents: null };
    return entry(world, me, game);
}

function setTarget({ world, me, path, body }) {
    const { targetCents } = is.checked(body, { targetCents: is.orNull(is.whole) });
    const wanted = me.wishlist.games[path.slug] ?? refuse(404, "This game is not on your wishlist.");
    wanted.targetCents = targetCents;
    return entry(world, me, gameOf(world, path.slug));
}
