// A person's games: what their PCs report, what they played, how they rate it.

import * as is from "../server/checks.mjs";
import { cardOf, gameOf, plain, ratingsOf, recognise, viewOf } from "./games.mjs";
import { refuse } from "../server/http.mjs";
import { areFriends, personLine } from "../people/persons.mjs";

const statuses = ["PLAYING", "COMPLETED", "ON_HOLD", "DROPPED", "WANT_TO_PLAY", "IN_LIBRARY", "PLAYED", "WATCHED"];
const sources = is.oneOf("STEAM", "EPIC", "GOG", "UBISOFT", "EA", "RIOT", "BATTLENET", "XBOX", "MANUAL");

export const library = {
    "POST A/library": report,
    "POST A/app/games/lookup": lookUp,
    "GET A/game": facts,
    "POST A/sessions": keepSessions,
    "GET A/app/library": shelf,
    "GET A/app/games/search": search,
    "GET A/app/games/{slug}": detail,
    "PUT A/app/games/{slug}/status": setStatus,
    "PUT A/app/games/{slug}/rating": rate,
};

/** What a launcher on the PC has. These games stand on the shelf from then on. */
function report({ world, me, body }) {
    const { source, games } = is.checked(body, {
        appVersion: is.text,
        source: sources,
        games: is.listOf({ displayName: is.text, externalId: is.text, installed: is.truth }),
    });
    for (const { externalId, displayName } of games) {
        const game = recognise(world, source, externalId, displayName);
        if (game) me.shelf[game.slug] ??= entry("IN_LIBRARY");
    }
}

function lookUp({ world, me, body }) {
    const { items } = is.checked(body, {
        items: is.listOf({ externalId: is.text, key: is.text, name: is.text, source: sources }),
    });
    if (items.length > 100) refuse(413, "Ask for at most 100 games at once.");
    return {
        items: items.map(({ key, source, externalId, name }) => {
            const game = recognise(world, source, externalId, name);
            return { key, card: game && cardOf(world, me, game) };
        }),
    };
}

function facts({ world, me, query }) {
    const game = recognise(world, query.get("source"), query.get("externalId"), null);
    if (!game)
        return {
            known: false,
            title: null,
            slug: null,
            coverUrl: null,
            releaseYear: null,
            yourRating: null,
            status: null,
            index: null,
        };
    const { title, slug, coverUrl, releaseYear, yourRating, status, index } = cardOf(world, me, game);
    return { known: true, title, slug, coverUrl, releaseYear, yourRating, status, index };
}

/** A session that arrives twice, because the first answer was lost, counts once. */
function keepSessions({ world, me, body }) {
    const { sessions } = is.checked(body, {
        appVersion: is.text,
        sessions: is.listOf({
            activeMinutes: is.orNull(is.whole),
            clientRef: is.text,
            displayName: is.text,
            endedAt: is.orNull(is.time),
            externalId: is.text,
            source: sources,
            startedAt: is.orNull(is.time),
        }),
    });
    const kept = new Set(world.state.sessions.filter((one) => one.username === me.username).map((one) => one.clientRef));
    for (const session of sessions) {
        if (kept.has(session.clientRef)) continue;
        kept.add(session.clientRef);
        const game = recognise(world, session.source, session.externalId, session.displayName);
        const [startedAt, endedAt] = [Date.parse(session.startedAt ?? 0), Date.parse(session.endedAt ?? 0)];
        const minutes = Math.max(0, session.activeMinutes ?? Math.round((endedAt - startedAt) / 60_000));
        world.state.sessions.push({
            username: me.username,
            clientRef: session.clientRef,
            slug: game?.slug ?? null,
            name: session.displayName,
            startedAt,
            endedAt,
            minutes,
        });
        if (!game) continue;
        const place = (me.shelf[game.slug] ??= entry("IN_LIBRARY"));
        place.minutes += minutes;
        place.at = Math.max(place.at, endedAt);
    }
    return { sessions: kept.size };
}

function shelf({ world, me, query }) {
    const status = query.get("status");
    if (status !== null && !statuses.includes(status)) refuse(400, `"${status}" is no status.`);
    const items = Object.entries(me.shelf)
        .filter(([, place]) => status === null || place.status === status)
        .sort(([, a], [, b]) => b.at - a.at)
        .map(([slug]) => cardOf(world, me, gameOf(world, slug)));
    return { items };
}

function search({ world, me, query }) {
    const wanted = plain(query.get("q") ?? "");
    const items = Object.values(world.state.games)
        .map((game) => ({ game, place: plain(game.title).indexOf(wanted) }))
        .filter(({ place }) => wanted && place >= 0)
        .sort((a, b) => a.place - b.place || a.game.title.localeCompare(b.game.title))
        .slice(0, 40)
        .map(({ game }) => cardOf(world, me, game));
    return { items };
}

function detail({ world, me, path }) {
    const game = gameOf(world, path.slug);
    const ratings = ratingsOf(world, game);
    return {
        card: cardOf(world, me, game),
        summary: game.summary,
        ratingCount: ratings.length,
        minutesOnPexlo: me.shelf[game.slug]?.minutes ?? 0,
        friendRatings: ratings
            .filter(({ account }) => areFriends(me, account))
            .map(({ account, value }) => ({ user: personLine(world, account), value })),
        facts: {
            heroUrl: viewOf(world, game, 0),
            description:
                game.summary && `${game.summary} ${game.studio} made it for long evenings, alone or with whoever is online.`,
            releaseDate: game.year && `${game.year}-09-18`,
            ageRating: game.traits.includes("dark") ? "16" : "7",
            franchise: null,
            genres: game.genres,
            platforms: ["PC"],
            developers: game.studio ? [game.studio] : [],
            publishers: game.studio ? [game.studio] : [],
            screenshots: [1, 2, 3, 4].map((view) => viewOf(world, game, view)),
            reviewCount: ratings.length,
            averageRating: ratings.length ? ratings.reduce((sum, { value }) => sum + value, 0) / ratings.length : null,
            steamId:
                Object.entries(world.state.launcherGames)
                    .find(([key, slug]) => slug === game.slug && key.startsWith("STEAM:"))?.[0]
                    .slice(6) ?? null,
        },
    };
}

function setStatus({ world, me, path, body }) {
    const { status } = is.checked(body, { status: is.oneOf(...statuses) });
    const game = gameOf(world, path.slug);
    Object.assign((me.shelf[game.slug] ??= entry(status)), { status, at: Date.now() });
    if (told[status]) tell(world, { type: told[status], who: me.username, slug: game.slug });
}

function rate({ world, me, path, body }) {
    const { value } = is.checked(body, { value: is.whole });
    if (value < 1 || value > 10) refuse(422, "Ratings go from 1 to 10.");
    const game = gameOf(world, path.slug);
    Object.assign((me.shelf[game.slug] ??= entry("PLAYED")), { rating: value, at: Date.now() });
    tell(world, { type: "RATED", who: me.username, slug: game.slug, rating: value });
}

const entry = (status) => ({ status, rating: null, minutes: 0, at: Date.now() });

/** What others hear of a new status: only what is worth a line. */
const told = { PLAYING: "STARTED", COMPLETED: "COMPLETED", WANT_TO_PLAY: "WANTS", DROPPED: "DROPPED" };

/** Adds a line to the feed of what people do. */
export function tell(world, { type, who, slug = null, target = null, rating = null, excerpt = null }) {
    world.state.activity.push({ id: `did-${world.next()}`, at: Date.now(), type, who, slug, target, rating, excerpt });
}
