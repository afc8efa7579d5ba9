// Games: on this PC, on the service, and what is known about each.

import type { ChatPerson } from "./chat";

export type GameSource = "STEAM" | "EPIC" | "GOG" | "UBISOFT" | "EA" | "RIOT" | "BATTLENET" | "XBOX" | "MANUAL";

export type LibraryStatus =
    "PLAYING" | "COMPLETED" | "ON_HOLD" | "DROPPED" | "WANT_TO_PLAY" | "IN_LIBRARY" | "PLAYED" | "WATCHED";

export interface GameCard {
    slug: string;
    title: string;
    coverUrl: string | null;
    releaseYear: number | null;
    index: number | null;
    yourRating: number | null;
    status: LibraryStatus | null;
    demo: boolean;
    minutes: number | null;
}

export interface LibraryGame {
    key: string;
    source: GameSource;
    externalId: string;
    name: string;
    installed: boolean;
    minutes: number;
    lastPlayedAt: string | null;
    pexlo: GameCard | null;
    lookedUp: boolean;
    foundOutside: boolean;
    steamMinutes: number | null;
    artUrl: string | null;
    earlierMinutes: number;
}

export interface NowPlaying {
    key: string;
    name: string;
    source: GameSource;
    startedAt: string;
    icon: string | null;
}

export interface GameDetail {
    title: string;
    source: GameSource | null;
    installed: boolean;
    card: GameCard | null;
    summary: string | null;
    ratingCount: number;
    minutesOnPexlo: number;
    minutesHere: number;
    sessions: SessionRow[];
    friendRatings: FriendRating[];
    facts: GameMore | null;
}

export interface SessionRow {
    startedAt: string;
    endedAt: string;
    minutes: number;
    activeMinutes: number | null;
    uploaded: boolean;
}

export interface GameMore {
    heroUrl: string | null;
    description: string | null;
    releaseDate: string | null;
    ageRating: string | null;
    franchise: string | null;
    genres: string[];
    platforms: string[];
    developers: string[];
    publishers: string[];
    screenshots: string[];
    reviewCount: number;
    averageRating: number | null;
    steamId: string | null;
}

export interface FriendRating {
    user: RatingFriend;
    value: number;
}

export type RatingFriend = Omit<ChatPerson, "displayName"> & { displayName: string | null };

export interface EpicState {
    importedAt: string | null;
    games: number;
}

export interface EpicImportStatus {
    stage: string;
    summary: ImportSummary | null;
    error: string | null;
}

export interface ImportSummary {
    games: number;
    withHours: number;
    hoursRead: boolean;
    unnamed: number;
}

export interface LauncherScan {
    id: string;
    name: string;
    found: boolean;
    games: number;
    minutes: number | null;
    note: string;
    ids: string[];
}

export interface PlayedGame {
    key: string;
    name: string;
    source: string;
    minutes: number;
    lastPlayedAt: number | null;
    showPlaying: boolean;
}

export interface RatePrompt {
    key: string;
    game: GameCard | null;
    name: string;
    minutes: number;
}

export interface RunningProgram {
    exe: string;
    name: string;
    path: string;
}

export interface ConsentAsk {
    app: string;
    environment: string;
    gameTitle: string;
    coverUrl: string | null;
    modules: string[];
}
