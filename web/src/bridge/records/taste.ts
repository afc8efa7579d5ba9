// Taste in games: a person's own, a game's, and how two of them match.

export type DnaState = "READY" | "BUILDING" | "THEIRS_BUILDING" | "OBJECTED" | "UNAVAILABLE";

export interface DnaGame {
    slug: string;
    title: string;
    coverUrl: string | null;
}

export interface DnaTrait {
    key: string;
    group: string;
    words: string;
    strength: number;
    games: DnaGame[];
}

export interface DnaRisk {
    key: string;
    words: string;
    of: number;
    notForYou: number;
    forYou: number;
}

export interface MemberDna {
    state: DnaState;
    games: number;
    needed: number;
    goFor: DnaTrait[];
    steerAround: DnaTrait[];
    putsYouOff: DnaRisk[];
    fineWith: DnaRisk[];
    rateNext: DnaGame[];
    fromHours: number;
}

export interface GameTrait {
    key: string;
    group: string;
    words: string;
    much: boolean;
    strength: number;
}

export interface GameRisk {
    key: string;
    words: string;
    strength: number;
}

export interface DnaReason {
    key: string;
    group: string;
    words: string;
}

export interface DnaFit {
    state: DnaState;
    level: string | null;
    percentile: number | null;
    because: DnaReason[];
    against: DnaReason[];
    careful: DnaRisk[];
}

export interface GameDna {
    state: DnaState;
    traits: GameTrait[];
    risks: GameRisk[];
    fit: DnaFit | null;
}

export interface DnaTogether {
    slug: string;
    title: string;
    coverUrl: string | null;
    coop: boolean;
    yourShelf: string | null;
    theirShelf: string | null;
}

export interface DnaDifference {
    key: string;
    group: string;
    words: string;
    youMore: boolean;
}

export interface DnaMatch {
    state: DnaState;
    level: string | null;
    similarity: number | null;
    bothGoFor: DnaTrait[];
    differ: DnaDifference[];
    playTogether: DnaTogether[];
}

export interface DnaFriend {
    username: string;
    displayName: string | null;
    avatarUrl: string | null;
    level: string | null;
    similarity: number;
    shared: string | null;
}

export interface DnaFriends {
    state: DnaState;
    friends: DnaFriend[];
}

export interface DnaPick {
    slug: string;
    title: string;
    coverUrl: string | null;
    level: string | null;
    percentile: number | null;
    because: DnaReason[];
    shelf: string | null;
    hiddenGem: boolean;
}

export interface DnaPicks {
    state: DnaState;
    fromLibrary: DnaPick[];
    discover: DnaPick[];
}
