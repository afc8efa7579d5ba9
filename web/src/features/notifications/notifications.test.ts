import { expect, it } from "vitest";
import type { ServiceNotification } from "@/bridge";
import { targetOf, wordingOf } from "./wording";

const mika = { username: "mika", displayName: "Mika", avatarUrl: null };
const thornwake = { slug: "thornwake", title: "Thornwake" };

const notification = (type: string, more: Partial<ServiceNotification> = {}): ServiceNotification => ({
    id: "1",
    type,
    actor: null,
    game: null,
    ratingValue: null,
    watchedMinutes: null,
    note: null,
    targetId: null,
    createdAt: "2026-12-01T10:00:00Z",
    readAt: null,
    ...more,
});

function read(one: ServiceNotification) {
    const { who, text, game, rating, watched, note } = wordingOf(one);
    return [
        who,
        text,
        game,
        rating && `${rating}★`,
        watched && `· ${watched}`,
        note && [note.lead, note.text].filter(Boolean).join(" "),
    ]
        .filter(Boolean)
        .join(" ");
}

it.each([
    [
        notification("FOLLOWED_RATING", { actor: mika, game: thornwake, ratingValue: 9 }),
        "Mika rated Thornwake 4.5★",
        { game: { slug: "thornwake", key: null, title: "Thornwake" } },
    ],
    [
        notification("FOLLOWED_WATCHED", { actor: mika, game: thornwake, watchedMinutes: 90 }),
        "Mika watched Thornwake · 1.5 h",
        { game: { slug: "thornwake", key: null, title: "Thornwake" } },
    ],
    [{ type: "NEW_FOLLOWER", actor: mika } as ServiceNotification, "Mika started following you", { page: "/mika" }],
    [notification("SOMETHING_NEW", { actor: mika }), "Mika has an update for you", { page: "/mika" }],
    [notification("toString"), "Pexlo has an update for you", { page: "/notifications" }],
    [
        notification("WISHLIST_SALE", { game: thornwake, note: "9.99 €" }),
        "Cheaper now, from your wishlist: Thornwake 9.99 €",
        { game: { slug: "thornwake", key: null, title: "Thornwake" } },
    ],
    [
        notification("GAME_CLAIM_REJECTED", { game: thornwake, note: "No proof." }),
        "Pexlo did not approve your claim. The reason is in the panel. Thornwake Reason: No proof.",
        { page: "/creator" },
    ],
    [
        notification("CREATOR_TEAM_INVITED", { actor: mika, game: { slug: "a/b", title: "A" } }),
        "Mika added you to the team on A",
        { page: "/creator/games/a%2Fb" },
    ],
    [
        notification("MODERATION_DECISION", { targetId: "7&8" }),
        "We made a moderation decision about your content or account. Open it to read the reasons and how to appeal.",
        { page: "/moderation?decision=7%268" },
    ],
    [
        notification("VAULT_SHARED", { actor: mika }),
        "Mika shared a login with you. It waits in the Password Vault, under Shared.",
        { view: "module:vault" },
    ],
])("%o reads well and leads somewhere", (one, text, target) => {
    expect(read(one)).toBe(text);
    expect(targetOf(one)).toEqual(target);
});
