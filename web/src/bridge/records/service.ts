// What the service answers and the native side hands on unread: only the page knows these fields.

import type { ActivityItem, FriendGame } from "./native";

export interface Account {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    email: string;
    emailVerified: boolean;
    hasPassword: boolean;
    bio?: string | null;
    location?: string | null;
    pronouns?: string | null;
}

export interface AccountDevice {
    id: string;
    name: string;
    platform: string;
    appVersion?: string | null;
    pairedAt: string;
    lastSeenAt?: string | null;
}

export interface AccountSession {
    id: string;
    userAgent?: string | null;
    createdAt: string;
    lastSeenAt?: string | null;
}

export interface AccountLibraries {
    linked: { provider: string; accountName?: string | null }[];
    owned: { source: string; games: number; externalIds: string[] }[];
    status?: Record<string, string> | string | null;
}

export interface ServiceNotification {
    id: string;
    type: string;
    actor: { username: string; displayName: string; avatarUrl: string | null } | null;
    game: { slug: string; title: string } | null;
    ratingValue: number | null;
    watchedMinutes: number | null;
    note: string | null;
    targetId: string | null;
    createdAt: string;
    readAt: string | null;
}

export interface NotificationPage {
    items: ServiceNotification[];
    more: boolean;
}

export interface PersonPage {
    profile: PersonProfile;
    overview: PersonOverview | null;
    common: { items: CommonGame[] } | null;
    activity: { items: ActivityItem[] } | null;
}

export interface PersonProfile {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    bio: string | null;
    location: string | null;
    pronouns: string | null;
    joinedAt: string;
    followers: number;
    following: number;
    /** This is the signed-in user's own page. */
    you: boolean;
    youFollow: boolean;
    followsYou: boolean;
}

export interface PersonOverview {
    games: number;
    minutes: number;
    ratings: number;
    favourites: FriendGame[];
}

export interface CommonGame extends FriendGame {
    yourRating: number | null;
    theirRating: number | null;
    yourMinutes: number;
    theirMinutes: number;
}

export type Plan = "FREE" | "PLUS" | "MAX";

export interface PremiumOverview {
    active: boolean;
    plan: Plan;
    until: string | null;
    source: string | null;
    plans: PremiumPlan[];
}

export interface PremiumPlan {
    plan: Plan;
    name: string;
    price: string;
    points: string[];
}

export interface Wishlist {
    items: WishlistGame[];
    onSale: number;
    unseen: number;
}

export interface WishlistGame {
    slug: string;
    title: string;
    coverUrl: string | null;
    wanted: boolean;
    addedAt: string | null;
    released: boolean;
    releaseDate: string | null;
    /** What it costs now, and what it cost before a discount. */
    priceCents: number | null;
    fullCents: number | null;
    currency: string | null;
    discount: number;
    /** The price below which the user wants to hear of it. */
    targetCents: number | null;
}

/** The answer of each command whose answer comes from the service as it stands. */
export interface ServiceAnswers {
    account_read: Account;
    account_rename: Account;
    account_about: Account;
    account_email_confirm: Account;
    account_set_avatar: Account;
    account_devices: AccountDevice[];
    account_sessions: AccountSession[];
    account_libraries: AccountLibraries;
    call_ice: Pick<RTCConfiguration, "iceServers" | "iceTransportPolicy">;
    notifications_list: NotificationPage;
    notifications_unread: { unread: number };
    person_page: PersonPage;
    premium_overview: PremiumOverview;
    link_devices: { id: string; name: string; platform: string; lastSeenAt?: string | null }[];
}
