// The first day of the world: who is here, what they own, rated and said.

import { createHash } from "node:crypto";
import { servers } from "./communities.mjs";
import { games } from "./games.mjs";
import { answers, notices, online, people, playing, reviews, stranger, talks } from "./people.mjs";

const minute = 60 * 1000;
const day = 24 * 60 * minute;

export function demonstration() {
    const start = Date.now();
    const catalogue = Object.fromEntries(
        games.map((game) => [
            slugOf(game.title),
            { slug: slugOf(game.title), ...game, index: Math.round(58 + 38 * chance(game.title, "index")) },
        ]),
    );
    const accounts = Object.fromEntries(people.map((person) => [person.username, accountOf(person, catalogue, start)]));
    return {
        last: start,
        games: catalogue,
        launcherGames: {}, // "STEAM:480" to the slug of the game that it is
        accounts,
        devices: [],
        identities: {}, // the keys that people publish
        secrets: {}, // and the secret halves of those who have no PC
        presence: presenceAt(start),
        sessions: [],
        activity: activityOf(accounts, start),
        messages: messagesBefore(start),
        accepted: [],
        shares: [],
        apps: appsOf(catalogue),
        servers: servers.map((server) => serverOf(server, start)),
        pictures: {}, // media types of the pictures that servers have
        files: {},
        notifications: notificationsAt(start),
        read: { mira: { kora: start - 10 * minute, tamsin: start - 60 * minute, oskar: start, elodie: start, nina_p: start } },
    };
}

export const slugOf = (title) =>
    title
        .normalize("NFKD")
        .toLowerCase()
        .replace(/[^a-z0-9 &-]/g, "")
        .replace(/[^a-z0-9]+/g, "-")
        .replace(/^-|-$/g, "");

/** The same for the same words, on every start: nothing here is left to chance. */
export const chance = (...words) => createHash("sha1").update(words.join("\n")).digest().readUInt32BE() / 2 ** 32;

/** How much somebody likes a game, from about -2 to 3. */
const appeal = (person, game) =>
    game.traits.filter((trait) => person.likes.includes(trait)).length -
    0.8 * game.risks.filter((risk) => person.dislikes.includes(risk)).length +
    chance(person.username, game.title) -
    0.5;

function accountOf(person, catalogue, start) {
    const { username, displayName, bio } = person;
    const others = people.filter((one) => one !== person && one.username !== stranger).map((one) => one.username);
    return {
        id: uuidOf(username),
        username,
        displayName,
        bio,
        location: null,
        pronouns: null,
        email: `${username}@example.org`,
        password: null,
        joinedAt: start - (200 + 900 * chance(username)) * day,
        seenAt: start - chance(username, "seen") * 3 * day,
        follows: username === stranger ? ["mira"] : others,
        shelf: shelfOf(person, Object.values(catalogue), start),
        wishlist: { games: wishes(person, catalogue, start), seenAt: 0, settings: { sales: true, releases: true } },
        staff: username === "mira" ? { role: "ADMIN", pin: "2468" } : null,
        sessions: [
            {
                id: uuidOf(username, "browser"),
                userAgent: "Mozilla/5.0 (X11; Linux x86_64; rv:133.0) Gecko/20100101 Firefox/133.0",
                createdAt: start - 9 * day,
                lastSeenAt: start - 2 * 60 * minute,
            },
        ],
        modules: [],
        owned: [],
        granted: {},
        achievements: [],
    };
}

function shelfOf(person, catalogue, start) {
    const liked = catalogue.map((game) => ({ game, likes: appeal(person, game) })).sort((a, b) => b.likes - a.likes);
    const size =
        person.username === "mira"
            ? 34
            : person.username === stranger
              ? 6
              : 12 + Math.floor(14 * chance(person.username, "shelf"));
    // Nobody owns only what they like.
    const owned = [...liked.slice(0, size - 4), ...liked.slice(-4)];
    return Object.fromEntries(
        owned.map(({ game, likes }, place) => {
            const of = (what) => chance(person.username, game.slug, what);
            const wanted = of("wanted") < 0.1;
            const rated = !wanted && of("rated") < 0.75;
            const minutes = wanted ? 0 : Math.round(Math.max(20, (likes + 2) ** 2.6 * 60 * (0.4 + of("minutes"))));
            return [
                game.slug,
                {
                    status: wanted
                        ? "WANT_TO_PLAY"
                        : likes < 0
                          ? "DROPPED"
                          : place < 3
                            ? "PLAYING"
                            : ["COMPLETED", "PLAYED", "IN_LIBRARY", "ON_HOLD"][Math.floor(4 * of("status") ** 1.5)],
                    rating: rated ? Math.min(10, Math.max(1, Math.round(5.4 + 1.5 * likes))) : null,
                    minutes,
                    at: start - (place + 0.1 + of("hour")) * (0.3 + 3 * of("when")) * day,
                },
            ];
        }),
    );
}

function presenceAt(start) {
    const until = start + 12 * 60 * minute;
    const idle = { game: null, startedAt: null, line: null, until, activity: null, hidden: false };
    return Object.fromEntries([
        ...online.map((username) => [username, idle]),
        ...playing.map(([username, title, minutes, line]) => [
            username,
            { ...idle, game: { slug: slugOf(title), title }, startedAt: start - minutes * minute, line },
        ]),
    ]);
}

/** What people did lately, as their shelves tell it. */
const activityOf = (accounts, start) =>
    Object.values(accounts)
        .flatMap((account) =>
            Object.entries(account.shelf).flatMap(([slug, { status, rating, at }]) => {
                const review = rating && reviews[Math.floor(3 * reviews.length * chance(account.username, slug, "review"))];
                const type = review
                    ? "REVIEWED"
                    : rating
                      ? "RATED"
                      : { PLAYING: "STARTED", COMPLETED: "COMPLETED", WANT_TO_PLAY: "WANTS" }[status];
                return type ? [{ type, who: account.username, slug, rating, excerpt: review || null, at, target: null }] : [];
            }),
        )
        .filter(({ at }) => at > start - 30 * day)
        .sort((a, b) => a.at - b.at)
        .map((item, place) => ({ id: `first-${place}`, ...item }));

const wishes = ({ username }, catalogue, start) =>
    Object.fromEntries(
        Object.keys(catalogue)
            .filter((slug) => chance(username, slug, "wish") < 0.12)
            .map((slug, place) => [slug, { at: start - (place + 1) * day, targetCents: null }]),
    );

/** The games that the shop sells; they are made with the SDK. */
const appsOf = (catalogue) =>
    Object.fromEntries(
        ["Low Orbit Bakery", "Drumlin", "Lantern Tram", "Umbra Kart League"].map((title, place) => {
            const { slug } = catalogue[slugOf(title)];
            return [
                slug.replaceAll("-", ""),
                {
                    slug,
                    version: `1.${place}.0`,
                    ...(title === "Drumlin" && { nextVersion: "1.2.0" }),
                    levels: (place + 1) * 3,
                    pricing: place === 3 ? "PAID" : "FREE",
                    modules: ["presence", "achievements", "moments"],
                    achievements: ["first-steps", "all-of-it"],
                },
            ];
        }),
    );

const serverOf = ({ channels, ...server }, start) => ({
    id: uuidOf(server.slug),
    since: start - 400 * chance(server.slug) * day,
    pictures: { icon: null, banner: null, theme: null },
    emojis: [],
    ...server,
    // `inside`: who is in a voice channel. `keys`: the channel's keys, wrapped for each member; `epoch` counts them.
    channels: channels.map(([name, kind]) => ({
        id: uuidOf(server.slug, name),
        name,
        kind,
        inside: kind === "VOICE" ? server.members.slice(1, 3) : [],
        epoch: 0,
        keys: [],
    })),
});

const notificationsAt = (start) =>
    notices.map(([minutes, type, actor, title, more = {}]) => ({
        id: uuidOf(type, actor ?? "", title ?? ""),
        to: "mira",
        type,
        actor,
        slug: title && slugOf(title),
        ratingValue: null,
        watchedMinutes: null,
        note: null,
        targetId: null,
        at: start - minutes * minute,
        readAt: minutes > 24 * 60 ? start - minutes * minute + minute : null,
        ...more,
    }));

function messagesBefore(start) {
    const messages = Object.entries(talks)
        .flatMap(([friend, talk]) =>
            talk
                .trim()
                .split("\n")
                .map((line) => {
                    const [, ago, mine, body] = /^(\d+) (> )?(.*)$/.exec(line.trim());
                    const [from, to] = mine ? ["mira", friend] : [friend, "mira"];
                    return {
                        at: start - Number(ago) * minute,
                        from,
                        to,
                        kind: "TEXT",
                        body,
                        files: [],
                        game: null,
                        replyTo: null,
                        ref: null,
                    };
                }),
        )
        .sort((a, b) => a.at - b.at);
    let seq = 0;
    return messages.map((message) => ({
        id: uuidOf(message.body, message.from),
        seq: (seq = Math.max(seq + 1, message.at)),
        ...message,
    }));
}

export const answerFrom = (username, body) => answers[Math.floor(answers.length * chance(username, body))];

const uuidOf = (...words) => {
    const hex = createHash("sha1").update(words.join("\n")).digest("hex");
    return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-a${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
};
