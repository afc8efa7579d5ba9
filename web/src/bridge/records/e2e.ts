// End-to-end encryption.

import type { ChatFile } from "./chat";
import type { GameCard } from "./library";
import type { QrCode } from "./program";

export interface ToOpen {
    id: string;
    body: string;
    author: string;
    files?: string[];
}

export interface OpenedMessage {
    id: string;
    text: string | null;
    bytes: string | null;
    files: ChatFile[];
    game: GameCard | null;
    locked: string | null;
    unverified: boolean;
}

export interface PeerSafety {
    state: string;
    verified: boolean;
    safetyNumber: string;
    newSafetyNumber: string;
}

export interface E2eStatus {
    state: string;
    recoveryPending: boolean;
    offerPhone: boolean;
    generation: number;
}

export interface RecoveryKey {
    key: string;
    qr: QrCode | null;
}

export interface GroupSync {
    state: string;
    epoch: number;
    without: number;
    changed: string[];
}
