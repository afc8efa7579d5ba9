// What friends play and do.

export interface FriendsActivity {
    now: FriendPlaying[];
    recent: FriendPlaying[];
    members: FriendMember[];
}

export interface FriendPlaying {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    game: FriendGame;
    startedAt: string;
}

export interface FriendMember {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    status: string;
    game: FriendGame | null;
    since: string | null;
    lastOnline: string | null;
    activity: string | null;
    detail: string | null;
}

export interface FriendGame {
    slug: string | null;
    title: string;
    coverUrl: string | null;
}

export interface ActivityPage {
    items: ActivityItem[];
    page: number;
    more: boolean;
}

export interface ActivityItem {
    id: string;
    type: string;
    at: string;
    who: ActivityPerson;
    game: FriendGame | null;
    target: ActivityPerson | null;
    rating: number | null;
    excerpt: string | null;
}

export interface ActivityPerson {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    you: boolean;
}
