// The catalogue of games, and which of a PC's games is which of them.

import { createHash } from "node:crypto";
import { traitWords } from "../demonstration/games.mjs";
import { chance, slugOf } from "../demonstration/world.mjs";
import { drawCover, drawView } from "./drawings.mjs";
import { anyone, bytes, refuse } from "../server/http.mjs";

export const games = {
    "GET S/pictures/covers/{slug}": anyone(({ world, path }) => picture(drawCover(gameOf(world, path.slug)))),
    "GET S/pictures/views/{view}/{slug}": anyone(({ world, path }) =>
        picture(drawView(gameOf(world, path.slug), Number(path.view))),
    ),
};

export const picture = (svg) => bytes(svg, "image/svg+xml", { "cache-control": "public, max-age=86400" });

export const gameOf = (world, slug) =>
    Object.hasOwn(world.state.games, slug) ? world.state.games[slug] : refuse(404, "There is no such game.");

/** A game as lists show it: the catalogue's side, and what this person did with it. */
export function cardOf(world, account, game) {
    const { rating = null, status = null, minutes = null } = account.shelf[game.slug] ?? {};
    return {
        slug: game.slug,
        title: game.title,
        coverUrl: coverOf(world, game),
        releaseYear: game.year ?? null,
        index: game.index,
        yourRating: rating,
        status,
        demo: false,
        minutes,
    };
}

/** The short form, for lists of friends and tastes. */
export const gameLine = (world, game) => ({ slug: game.slug, title: game.title, coverUrl: coverOf(world, game) });

export const coverOf = (world, game) => `${world.origin}/pictures/covers/${game.slug}`;
export const viewOf = (world, game, view) => `${world.origin}/pictures/views/${view}/${game.slug}`;

export const ratingsOf = (world, game) =>
    world
        .accounts()
        .flatMap((account) => (account.shelf[game.slug]?.rating ? [{ account, value: account.shelf[game.slug].rating }] : []));

/**
 * The game that a launcher knows by its own number. One that nobody has heard of joins the catalogue,
 * except when it was added by hand: it may be anything.
 */
export function recognise(world, source, externalId, name) {
    const { games: catalogue, launcherGames } = world.state;
    const key = `${source}:${externalId}`;
    if (Object.hasOwn(launcherGames, key)) return catalogue[launcherGames[key]];
    if (!name) return null;
    const [titles, title] = [titlesOf(catalogue), plain(name)];
    if (!titles.has(title)) {
        if (source === "MANUAL") return null;
        const game = newGame(name);
        titles.set(title, (catalogue[game.slug] ??= game));
    }
    const game = titles.get(title);
    launcherGames[key] = game.slug;
    return game;
}

/** The catalogue's games by their plain title: a PC may report ten thousand at once. Only recognise() adds games. */
function titlesOf(catalogue) {
    if (!titlesByCatalogue.has(catalogue))
        titlesByCatalogue.set(
            catalogue,
            new Map(
                Object.values(catalogue)
                    .reverse()
                    .map((game) => [plain(game.title), game]),
            ),
        );
    return titlesByCatalogue.get(catalogue);
}
const titlesByCatalogue = new WeakMap();

/** A title as launchers and people agree on it: no marks, no accents, no spaces. */
export const plain = (title) =>
    title
        .replace(/[™®©]/g, "")
        .normalize("NFKD")
        .toLowerCase()
        .replace(/[\u0300-\u036f\p{Variation_Selector}]|[^\p{L}\p{M}\p{N}]/gu, ""); // in many scripts marks are vowels

function newGame(title) {
    const left = Object.keys(traitWords);
    const traits = [1, 2, 3].map((draw) => left.splice(Math.floor(chance(title, draw) * left.length), 1)[0]);
    const slug = slugOf(title) || `game-${createHash("sha1").update(title).digest("hex").slice(0, 8)}`;
    return { slug, title, year: null, genres: [], traits, risks: [], studio: "", summary: null, index: null };
}
