import type { ServiceNotification } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { ago, games, people } from "@/bridge/demo/world";

type Row = [type: string, who: number | null, game: string | null, minutes: number, more?: Partial<ServiceNotification>];

const ROWS: Row[] = [
    ["WISHLIST_SALE", null, "Marrow Deep", 14, { note: "€17.99 instead of €29.99" }],
    ["FOLLOWED_RATING", 2, "Saltglass Harbor", 71, { ratingValue: 10 }],
    ["NEW_FOLLOWER", 4, null, 190],
    ["REVIEW_REACTION", 0, "Ninefold Crown", 640],
    ["FOLLOWED_WATCHED", 6, "Parallel Choir", 1500, { watchedMinutes: 90 }],
    ["VAULT_SHARED", 5, null, 1700],
    ["TV_LINKED", null, null, 2900, { note: "Living room" }],
    ["FOLLOWED_REVIEW", 8, "The Last Cartographer", 4400],
    ["GAME_SUGGESTION_REJECTED", null, "Ironmoss", 5900, { note: "The release date is that of the full version." }],
    ["WISHLIST_RELEASED", null, "Crown of Static", 7300],
    ["SOMETHING_NEW", 1, null, 9900],
];

const all: ServiceNotification[] = ROWS.filter(() => people.length).map(([type, who, title, minutes, more], i) => {
    const game = title && games.find((one) => one.title.startsWith(title));
    return {
        id: `00000000-0000-4000-8000-${String(i).padStart(12, "0")}`,
        type,
        actor: who === null ? null : people[who]!,
        game: game ? { slug: game.slug, title: game.title } : null,
        ratingValue: null,
        watchedMinutes: null,
        note: null,
        targetId: null,
        createdAt: ago(minutes),
        readAt: i < 3 ? null : ago(minutes - 5),
        ...more,
    };
});

export const answers: DemoAnswers = {
    notifications_unread: () => ({ unread: all.filter(({ readAt }) => !readAt).length }),
    notifications_list: ({ page }) => ({ items: all.slice((page - 1) * 9, page * 9), more: all.length > page * 9 }),
    notification_read({ id }) {
        Object.assign(
            all.find((one) => one.id === id)!,
            { readAt: ago(0) },
        );
        return null;
    },
    notifications_read_all() {
        for (const one of all) one.readAt ??= ago(0);
        return null;
    },
};
