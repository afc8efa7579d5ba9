// The password vault and its shares.

export interface EntryInput {
    id?: string;
    title: string;
    username?: string;
    password?: string;
    url?: string;
    notes?: string;
    folder?: string;
    favorite?: boolean;
    totp?: string;
}

export interface Entry {
    id: string;
    title: string;
    username: string;
    password: string;
    url: string;
    notes: string;
    folder: string;
    favorite: boolean;
    totp: string;
    createdAt: string;
    updatedAt: string;
    passwordChangedAt: string;
    sharedWith: SentTo[];
    sharedFrom: SentBy | null;
}

export interface SentTo {
    id: string;
    to: string;
    toName: string;
    at: string;
}

export interface SentBy {
    from: string;
    fromName: string;
    at: string;
}

export interface EntryRow {
    id: string;
    title: string;
    username: string;
    url: string;
    folder: string;
    favorite: boolean;
    hasTotp: boolean;
    updatedAt: string;
    sharedWith: SentTo[];
    sharedFrom: SentBy | null;
}

export interface VaultStatus {
    exists: boolean;
    unlocked: boolean;
    entries: number;
    autoLockMinutes: number;
    phoneCopy: boolean;
}

export interface VaultAudit {
    weak: string[];
    reused: string[][];
    old: string[];
    empty: string[];
}

export interface FillCard {
    launcher: string;
    web: boolean;
    locked: boolean;
    choices: FillChoice[];
}

export interface FillChoice {
    id: string;
    title: string;
    username: string;
}

export interface TotpCode {
    code: string;
    remaining: number;
}

export interface SharesView {
    incoming: IncomingShareRow[];
    outgoing: OutgoingShareRow[];
}

export interface IncomingShareRow {
    id: string;
    from: string;
    fromName: string;
    createdAt: string;
    expiresAt: string;
    title: string;
    username: string;
    url: string;
    hasPassword: boolean;
    hasTotp: boolean;
    verified: boolean;
    problem: string | null;
}

export interface OutgoingShareRow {
    id: string;
    to: string;
    toName: string;
    createdAt: string;
    expiresAt: string;
}
