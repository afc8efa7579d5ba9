import type { GameSource } from "../records";
import { heroOf } from "./art";
import type { DemoAnswers } from "./index";
import { people as everybody } from "./world";
import { ago, app, cardOf, cover, emit, games, keyOf, localOf } from "./world";

const found = (slug: string) => games.find((game) => game.slug === slug);
const playable = (key: string) => games.find((game) => keyOf(game) === key);

let playing = 0;

export const libraryAnswers: DemoAnswers = {
    library_local: () => games.filter((game) => game.source).map(localOf),
    library_pexlo: ({ status }) => games.map(cardOf).filter((card) => !status || card.status === status),
    library_rescan: () => null,
    search_games: ({ query }) =>
        games
            .filter(({ title, genres, maker }) =>
                [title, maker, ...genres].join(" ").toLowerCase().includes(query.trim().toLowerCase()),
            )
            .slice(0, 30)
            .map(cardOf),

    game_detail({ slug, key }) {
        const game = (slug && found(slug)) || (key && playable(key));
        if (!game) throw "rejected:404";
        const day = 24 * 60;
        const lengths = [95, 42, 128, 17, 61, 74];
        return {
            title: game.title,
            source: game.source,
            installed: game.installed,
            card: cardOf(game),
            summary: game.about,
            ratingCount: Math.round(game.index * 1731 + game.title.length * 97),
            minutesOnPexlo: game.minutes,
            minutesHere: Math.round(game.minutes * 0.6),
            sessions:
                game.played === null
                    ? []
                    : lengths.map((minutes, i) => ({
                          startedAt: ago((game.played! + i * 1.7) * day + minutes),
                          endedAt: ago((game.played! + i * 1.7) * day),
                          minutes,
                          activeMinutes: Math.round(minutes * 0.9),
                          uploaded: i > 0,
                      })),
            friendRatings: everybody.slice(0, 4).map((one, i) => ({ user: one, value: 10 - ((i * 3 + game.title.length) % 5) })),
            facts: {
                heroUrl: heroOf(game),
                description: `${game.about}\n\n${game.maker} made it for evenings that turn into mornings: a world that remembers what you did, music recorded in one take, and a story that can be finished in a weekend or lived in for a year.\n\nPlay alone or with up to three friends. What you build stays, what you break stays broken, and nobody will tell you which of the two was the right idea. Every season brings new places, new people and one secret that has nothing to do with the rest.`,
                releaseDate: `${game.year}-0${1 + (game.title.length % 9)}-14`,
                ageRating: game.genres.includes("Horror") ? "16+" : "12+",
                franchise: null,
                genres: game.genres,
                platforms: ["Windows", "Linux"],
                developers: [game.maker],
                publishers: [game.maker],
                screenshots: [1, 2, 3, 4, 5].map((turn) => heroOf(game, turn)),
                reviewCount: Math.round(game.index * 83),
                averageRating: game.index / 2,
                steamId: null,
            },
        };
    },
    game_dna({ slug }) {
        const game = found(slug);
        if (!game) throw "rejected:404";
        return {
            state: "READY",
            traits: game.genres.map((words, i) => ({
                key: words,
                group: "genre",
                words,
                much: i === 0,
                strength: 0.9 - i * 0.2,
            })),
            risks: [{ key: "slow", words: "Takes its time at the start", strength: 0.4 }],
            fit: {
                state: "READY",
                level: game.index > 8.6 ? "GREAT" : "GOOD",
                percentile: Math.round(game.index * 10) + 4,
                because: [
                    { key: "explore", group: "play", words: "Worlds to explore at your own pace" },
                    { key: "story", group: "story", words: "Stories with a dry sense of humour" },
                ],
                against: [{ key: "grind", group: "play", words: "Some repetition late in the game" }],
                careful: [],
            },
        };
    },

    play_game({ key }) {
        const game = playable(key);
        if (!game) throw "said:Pexlo could not find this game any more.";
        playing = window.setTimeout(() => {
            app.playing = { key, name: game.title, source: game.source as GameSource, startedAt: ago(0), icon: cover(game.slug) };
            emit("app:changed");
        }, 900);
        return null;
    },
    stop_game() {
        clearTimeout(playing);
        setTimeout(() => {
            app.playing = null;
            emit("app:changed");
            emit("library:changed");
        }, 1500);
        return null;
    },
    rate_game({ slug, value }) {
        Object.assign(found(slug) ?? {}, { rating: value });
        return null;
    },
    set_status({ slug, status }) {
        Object.assign(found(slug) ?? {}, { status });
        return null;
    },
    game_forget({ key }) {
        const at = games.findIndex((game) => keyOf(game) === key);
        if (at >= 0) games.splice(at, 1);
        return null;
    },
    game_set_earlier_hours: () => null,

    onboarding_scan: () =>
        (
            [
                ["STEAM", "Steam"],
                ["EPIC", "Epic Games"],
                ["GOG", "GOG Galaxy"],
                ["UBISOFT", "Ubisoft Connect"],
                ["EA", "EA app"],
                ["RIOT", "Riot Games"],
                ["BATTLENET", "Battle.net"],
                ["XBOX", "Xbox"],
            ] as const
        ).map(([id, name]) => {
            const mine = games.filter((game) => game.source === id && game.installed);
            const minutes = mine.reduce((sum, game) => sum + game.minutes, 0);
            return {
                id,
                name,
                found: mine.length > 0,
                games: mine.length,
                minutes: minutes || null,
                note: "",
                ids: mine.map((game) => game.slug),
            };
        }),
    epic_login: () => null,

    rate_prompt() {
        const game = games.find(({ rating }) => !rating) ?? games[0];
        return game ? { key: keyOf(game), game: { ...cardOf(game), yourRating: null }, name: game.title, minutes: 97 } : null;
    },
    rate_prompt_dismiss: () => null,
    toast_payload() {
        const friend = everybody.find((one) => one.playing);
        const game = friend && games.find(({ title }) => title === friend.playing![0]);
        return friend && game
            ? { ...friend, game: { slug: game.slug, title: game.title, coverUrl: cover(game.slug) }, startedAt: ago(0) }
            : null;
    },
};
