// The clip recorder and the clip library.

import type { ChatPerson } from "./chat";

export type ExportTarget = "save" | "discord";

export type RecordWhen = "always" | "game";

export type RecorderQuality = "low" | "standard" | "high";

export type EncoderKind = "auto" | "nvenc" | "amf" | "qsv" | "software";

export interface ClipFolder {
    id: string;
    label: string;
    path: string;
    custom: boolean;
    enabled: boolean;
    exists: boolean;
}

export interface ClipRow {
    id: string;
    kind: string;
    name: string;
    game: string;
    source: string;
    takenAt: number;
    size: number;
    favorite: boolean;
    playable: boolean;
    with: ChatPerson[];
}

export interface ClipExport {
    start: number;
    end: number;
    crop?: Crop;
    tracks?: Mix[];
    target: ExportTarget;
}

export interface Crop {
    x: number;
    y: number;
    w: number;
    h: number;
}

export interface Mix {
    index: number;
    volume: number;
    mute: boolean;
}

export interface EditorClip {
    id: string;
    probe: ClipProbe;
    tracks: EditorTrack[];
    markers: EditorMarker[];
}

export interface ClipProbe {
    duration: number;
    width: number;
    height: number;
    fps: number;
    bitrateKbps: number;
    hasVideo: boolean;
    audio: AudioTrack[];
}

export interface AudioTrack {
    index: number;
    title: string;
}

export interface EditorTrack {
    index: number;
    title: string;
    file: string | null;
}

export interface EditorMarker {
    at: number;
    title: string;
}

export interface ExportResult {
    id: string;
    name: string;
    size: number;
    seconds: number;
    copied: boolean;
}

export interface RecorderSettings {
    enabled: boolean;
    when: RecordWhen;
    seconds: number;
    fps: number;
    height: number;
    quality: RecorderQuality;
    monitor: number;
    clipKey: string;
    shotKey: string;
    gameAudio: boolean;
    discordAudio: boolean;
    mic: boolean;
    encoder: EncoderKind;
    popup: boolean;
    sound: boolean;
    medal: boolean;
    folder: string;
}

export interface RecorderState {
    unsupported: string | null;
    installed: boolean;
    installing: boolean;
    downloadBytes: number;
    recording: boolean;
    error: string | null;
    encoder: string | null;
    encoders: string[];
    tracks: string[];
    monitors: RecorderMonitor[];
    settings: RecorderSettings;
    clipKeyError: string | null;
    shotKeyError: string | null;
    discordRunning: boolean;
    folder: string;
    buffered: number;
    game: string | null;
}

export interface RecorderMonitor {
    index: number;
    name: string;
    width: number;
    height: number;
    primary: boolean;
}

export interface NewClip {
    id: string;
    name: string;
    game: string;
    kind: string;
    seconds: number;
    size: number;
}

export interface ClipToast {
    kind: string;
    title: string;
    detail: string;
    thumb: string | null;
}

export interface PlayableResult {
    id: string;
    cached: boolean;
}
