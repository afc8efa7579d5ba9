// The program itself: its state, its settings, its setup.

import type { EpicState, NowPlaying, PlayedGame } from "./library";

export type UpdatePhase = "idle" | "checking" | "downloading" | "ready" | "error";

export interface Settings {
    launchAtStartup: boolean;
    closeToTray: boolean;
    friendToasts: boolean;
    messageToasts: boolean;
    ratePrompts: boolean;
    sharePresence: boolean;
    detectOtherGames: boolean;
    onboarded: boolean;
    phoneRemote: boolean;
    discordPresence: boolean;
    vaultFill: boolean;
}

export type SettingsChange = Partial<Settings>;

export interface Profile {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    rated: number;
    library: number;
    followers: number;
}

export interface AppState {
    version: string;
    paired: boolean;
    profile: Profile | null;
    settings: Settings;
    playing: NowPlaying | null;
    sync: SyncStatus;
    update: UpdateState;
    epic: EpicState;
}

export interface SyncStatus {
    pending: number;
    lastOkAt: string | null;
    offline: boolean;
}

export interface UpdateState {
    state: UpdatePhase;
    version: string | null;
    progress: number | null;
    checkedAt: string | null;
    message: string | null;
}

export interface ActivityState {
    playing: NowPlaying | null;
    history: PlayedGame[];
}

export interface PairingCode {
    code: string;
    expiresAt: string;
    qr: QrCode | null;
}

export interface QrCode {
    modules: boolean[][];
    quiet: number;
}

export interface Binding {
    action: string;
    key: string;
}

export interface BoundKey {
    action: string;
    key: string;
    /** Why the key could not be taken, or null. */
    error: string | null;
}

export interface SetupInfo {
    mode: string;
    version: string;
    defaultDir: string;
    existingDir: string | null;
    sizeMb: number;
    quiet: boolean;
    relaunch: boolean;
}

export interface SetupProgress {
    percent: number;
    text: string;
}
