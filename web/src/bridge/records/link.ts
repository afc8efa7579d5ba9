// Showing this PC elsewhere: screen share, the phone and the TV, and the overlay in games.

import type { NowPlaying } from "./library";
import type { QrCode } from "./program";

export type LinkQuality = "auto" | "low" | "high";

export type Source = { kind: "screen"; n: number } | { kind: "window"; app: string; title: string };

export interface LinkFlow {
    kind: string;
    stage: string;
    qr: QrCode | null;
    expiresAt: string | null;
    device: LinkDevice | null;
    problem: string | null;
    code: string | null;
}

export interface LinkDevice {
    name: string;
    platform: string;
}

export interface LinkHostStatus {
    enabled: boolean;
    auto: boolean;
    quality: LinkQuality;
    pointer: boolean;
    sound: boolean;
    pointerNow: boolean | null;
    controllerSupport: boolean;
    running: boolean;
    port: number;
    addresses: string[];
    encoderInstalled: boolean;
    installing: boolean;
    encoder: string | null;
    source: Source;
    viewer: LinkViewer | null;
    streaming: boolean;
    virtualController: boolean | null;
    error: string | null;
}

export interface LinkViewer {
    id: string;
    name: string;
    platform: string;
}

export interface LinkAnnounced {
    id: string;
    name: string;
    platform: string;
    expiresAt: string;
    pub: string;
}

export interface ShareSource {
    id: string;
    kind: string;
    title: string;
    app: string;
    browser: string | null;
    icon: string | null;
    thumb: string | null;
    width: number;
    height: number;
    primary: boolean;
}

export interface ShareStarted {
    sound: boolean;
    raw: boolean;
    encoded: boolean;
}

export interface BrowserShare {
    id: string;
    title: string;
    restarted: boolean;
}

export interface OverlaySettings {
    enabled: boolean;
    voice: boolean;
    side: string;
    place: string;
    size: string;
    names: boolean;
    onlySpeaking: boolean;
    opacity: number;
    panel: boolean;
    panelKey: string;
    voiceAt: [number, number] | null;
    notesAt: [number, number] | null;
}

export interface OverlayView {
    settings: OverlaySettings;
    keyError: string | null;
}

export interface VoiceShown {
    title: string;
    people: VoicePerson[];
}

export interface VoicePerson {
    username: string;
    name: string;
    avatarUrl: string | null;
    speaking: boolean;
    muted: boolean;
    deafened: boolean;
    me: boolean;
}

export interface OverlayPanel {
    playing: NowPlaying | null;
    minutes: number;
    screenTaken: boolean;
    key: string;
    voice: VoiceShown | null;
    settings: OverlaySettings;
    noteLeft: boolean;
}
