// How each kind of notification reads, and where opening one leads.

import type { ServiceNotification } from "@/bridge";
import type { OpenGame } from "@/store";
import { halfRating } from "@/text/labels";

/** After the name of whoever did it. */
const PHRASES: Record<string, string> = {
    NEW_FOLLOWER: "started following you",
    REVIEW_REACTION: "found your review helpful on",
    FOLLOWED_REVIEW: "published a review of",
    FOLLOWED_RATING: "rated",
    FOLLOWED_WATCHED: "watched",
    CREATOR_APPLICATION_APPROVED: "approved your studio application. The developer portal is open.",
    CREATOR_APPLICATION_REJECTED: "did not approve your studio application. The reason is in the portal.",
    GAME_CLAIM_APPROVED: "approved your claim on",
    GAME_CLAIM_REJECTED: "did not approve your claim. The reason is in the panel.",
    GAME_SUBMISSION_APPROVED: "added your game to the catalogue:",
    GAME_SUBMISSION_REJECTED: "did not approve your game submission. The reason is in the panel.",
    CREATOR_TEAM_INVITED: "added you to the team on",
    CREATOR_SUSPENDED: "suspended your studio. The reason is in the portal.",
    CREATOR_REINSTATED: "lifted the suspension on your studio.",
    VAULT_SHARED: "shared a login with you. It waits in the Password Vault, under Shared.",
};

/** By themselves. */
const SENTENCES: Record<string, string> = {
    MODERATION_DECISION:
        "We made a moderation decision about your content or account. Open it to read the reasons and how to appeal.",
    MODERATION_DECISION_REVERSED: "A moderation decision about you was reversed.",
    MODERATION_APPEAL_RESOLVED: "Your appeal has been answered.",
    REPORT_RESOLVED: "We have decided on content you reported.",
    GAME_SUGGESTION_REJECTED: "A correction you suggested was not applied.",
    VIEWS_IMPORT_APPROVED: "The views you imported from another platform now count on your page.",
    VIEWS_IMPORT_REJECTED: "The views you asked to import from another platform were not counted.",
    TV_LINKED: "A TV was linked to your account.",
    WISHLIST_SALE: "Cheaper now, from your wishlist:",
    WISHLIST_RELEASED: "Out now, from your wishlist:",
};

export interface Wording {
    /** Who did it; null where the text is a whole sentence. */
    who: string | null;
    text: string;
    game: string | null;
    rating: string | null;
    watched: string | null;
    note: { lead: string | null; text: string } | null;
}

export function wordingOf({ type, actor, game, ratingValue, watchedMinutes, note }: ServiceNotification): Wording {
    const sentence = Object.hasOwn(SENTENCES, type) ? SENTENCES[type]! : null;
    const phrase = Object.hasOwn(PHRASES, type) ? PHRASES[type]! : "has an update for you";
    const speaksForItself = type === "TV_LINKED" || type === "WISHLIST_SALE";
    return {
        who: sentence ? null : (actor?.displayName ?? "Pexlo"),
        text: sentence ?? phrase,
        game: game?.title ?? null,
        rating: !sentence && typeof ratingValue === "number" ? halfRating(ratingValue) : null,
        watched: !sentence && typeof watchedMinutes === "number" ? watchedTime(watchedMinutes) : null,
        note: note ? { lead: speaksForItself ? null : "Reason:", text: note } : null,
    };
}

function watchedTime(minutes: number) {
    return minutes < 60 ? `${minutes} min` : `${(minutes / 60).toLocaleString(undefined, { maximumFractionDigits: 1 })} h`;
}

const PORTAL = new Set([
    "CREATOR_APPLICATION_APPROVED",
    "CREATOR_APPLICATION_REJECTED",
    "CREATOR_SUSPENDED",
    "CREATOR_REINSTATED",
    "GAME_SUBMISSION_REJECTED",
    "GAME_CLAIM_REJECTED",
]);
const DECISIONS = new Set(["MODERATION_DECISION", "MODERATION_DECISION_REVERSED", "MODERATION_APPEAL_RESOLVED"]);

export type Target = { game: OpenGame } | { view: string } | { page: string };

export function targetOf({ type, actor, game, targetId }: ServiceNotification): Target {
    if (PORTAL.has(type)) return { page: "/creator" };
    if (type === "CREATOR_TEAM_INVITED")
        return { page: game ? `/creator/games/${encodeURIComponent(game.slug)}` : "/creator/games" };
    if (DECISIONS.has(type)) return { page: `/moderation?decision=${encodeURIComponent(targetId ?? "")}` };
    if (type === "VIEWS_IMPORT_APPROVED" || type === "VIEWS_IMPORT_REJECTED") return { page: "/customize" };
    if (type === "TV_LINKED") return { page: "/settings/devices" };
    if (type === "VAULT_SHARED") return { view: "module:vault" };
    if (game) return { game: { slug: game.slug, key: null, title: game.title } };
    if (actor) return { page: `/${encodeURIComponent(actor.username)}` };
    return { page: "/notifications" };
}
