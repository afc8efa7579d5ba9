import type { ActivityItem, ChatMessage, FriendGame, WishlistGame } from "../records";
import { communityAnswer } from "./communities";
import type { DemoGame } from "./games";
import type { DemoAnswers } from "./index";
import { ME, STRANGER, type DemoPerson } from "./people";
import { ago, cover, demoState, games, people } from "./world";

function gameOf(title: string): FriendGame {
    const game = games.find((one) => one.title.startsWith(title));
    return { slug: game?.slug ?? null, title, coverUrl: game ? cover(game.slug) : null };
}

const bare = ({ username, displayName, avatarUrl }: DemoPerson) => ({ username, displayName, avatarUrl });

function lastMessage(person: DemoPerson, at: number): ChatMessage {
    return {
        id: `last-${person.username}`,
        seq: 1000 - at,
        with: person.username,
        mine: at % 4 === 3,
        kind: "TEXT",
        body: person.says ?? "",
        at: ago([3, 11, 48, 95, 260, 420, 1500, 2900, 4300, 7000][at % 10]!),
        files: [],
        game: null,
        locked: null,
        plain: false,
    };
}

const ACTIVITY: [who: number, type: string, game: string, rating: number | null, excerpt: string | null, minutes: number][] = [
    [
        0,
        "REVIEWED",
        "Thornwake",
        9,
        "Twenty hours in and the forest still surprises me. Bring a friend, and do not trust the fox.",
        26,
    ],
    [2, "RATED", "Saltglass Harbor", 10, null, 71],
    [5, "COMPLETED", "Echo Foundry", null, null, 190],
    [4, "RATED", "Moonless Market", 8, null, 320],
    [1, "STARTED", "Vanta Circuit", null, null, 410],
    [8, "REVIEWED", "Parallel Choir", 10, "I did not know that a puzzle could make me cry on a Tuesday.", 1500],
    [6, "WANTS", "Marrow Deep", null, null, 1900],
    [10, "RATED", "Clockwork Orchard", 9, null, 2900],
    [3, "COMPLETED", "Bright Little Robots", null, null, 3100],
    [9, "STARTED", "Starling Protocol", null, null, 4600],
];

export const socialAnswers: DemoAnswers = {
    friends_activity: () => ({
        now: people
            .filter((one) => one.playing)
            .map((one) => ({ ...bare(one), game: gameOf(one.playing![0]), startedAt: ago(one.playing![1]) })),
        recent: people
            .filter((one) => one.played)
            .map((one) => ({ ...bare(one), game: gameOf(one.played![0]), startedAt: ago(one.played![1] * 60) })),
        members: people.map((one, i) => ({
            ...bare(one),
            status: one.playing ? "PLAYING" : one.status === "offline" ? "OFFLINE" : "ONLINE",
            game: one.playing ? gameOf(one.playing[0]) : null,
            since: one.playing ? ago(one.playing[1]) : null,
            lastOnline: one.status === "offline" ? ago(200 + i * 300) : ago(1),
            activity: one.status === "away" ? "VOICE" : null,
            detail: one.playing?.[0] === "Thornwake" ? "Crossing the Old Growth · chapter 4" : null,
        })),
    }),
    message_inbox() {
        const known = people.filter((one) => one.says);
        const items = [...known, ...(demoState === "empty" ? [] : [STRANGER])].map((one, i) => ({
            with: bare(one),
            last: lastMessage(one, i),
            unread: one.unread ?? 0,
            request: one.request ?? false,
        }));
        return { items, unread: items.reduce((sum, item) => sum + item.unread, 0), cursor: 1, signalCursor: 1, requests: 1 };
    },
    activity_feed({ scope, page }) {
        const items = ACTIVITY.filter(() => people.length > 0).map(
            ([who, type, title, rating, excerpt, minutes], i): ActivityItem => {
                const one = scope === "mine" ? ME : people[who]!;
                return {
                    id: `${scope}-${page}-${i}`,
                    type,
                    at: ago(minutes + (page - 1) * 9000),
                    who: { ...bare(one), you: one === ME },
                    game: gameOf(title),
                    target: null,
                    rating,
                    excerpt,
                };
            },
        );
        return { items, page, more: page < 3 && items.length > 0 };
    },
    notifications_unread: () => ({ unread: people.length ? 3 : 0 }),
    person_follow: () => null,
    chat_open: () => null,
    module_api({ module, method, path }) {
        if (module === "community") return communityAnswer(path);
        if (module !== "wishlist") return null;
        if (method === "GET" && path === "/app/wishlist") return wishlist();
        if (path.endsWith("/import/steam")) return { found: 12, added: 3, already: 7, unknown: 2 };
        const game = games.find(({ slug }) => path === `/app/wishlist/games/${slug}`);
        if (!game) return null;
        if (method !== "GET") game.status = method === "PUT" ? "WANT_TO_PLAY" : "IN_LIBRARY";
        return wish(game);
    },
};

function wishlist() {
    const wanted = games.filter((game) => game.status === "WANT_TO_PLAY" || game.status === "ON_HOLD");
    const items = wanted.slice(0, 40).map(wish);
    return { items, onSale: items.filter((item) => item.discount).length, unseen: items.length ? 1 : 0 };
}

function wish(game: DemoGame): WishlistGame {
    const i = games.indexOf(game) % 5;
    const discount = [0, 25, 0, 40, 0][i]!;
    const fullCents = [2499, 1999, 0, 2999, 4999][i]!;
    const released = i !== 2;
    return {
        slug: game.slug,
        title: game.title,
        coverUrl: cover(game.slug),
        wanted: game.status === "WANT_TO_PLAY",
        addedAt: ago(900 + games.indexOf(game) * 500),
        released,
        releaseDate: released ? `${game.year}-05-02` : "2027-03-18",
        priceCents: released ? Math.round(fullCents * (1 - discount / 100)) : null,
        fullCents: released ? fullCents : null,
        currency: "EUR",
        discount: released ? discount : 0,
        targetCents: null,
    };
}
