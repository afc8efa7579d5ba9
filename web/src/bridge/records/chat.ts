// Messages, files and calls between people.

import type { GameCard } from "./library";

export interface ChatPerson {
    username: string;
    displayName: string;
    avatarUrl: string | null;
}

export interface ChatMessage {
    id: string;
    seq: number;
    with: string;
    mine: boolean;
    kind: string;
    body: string;
    at: string;
    files: ChatFile[];
    game: GameCard | null;
    locked: string | null;
    plain: boolean;
    replyTo?: string;
}

export interface ChatFile {
    id: string;
    name: string;
    type: string;
    size: number;
    image: boolean;
    expired: boolean;
}

export interface LinkPreview {
    url: string;
    siteName: string | null;
    title: string | null;
    description: string | null;
    image: string | null;
    color: string | null;
}

export interface Conversation {
    with: ChatPerson;
    items: ChatMessage[];
    more: boolean;
    canMessage: boolean;
}

export interface ChatSummary {
    with: ChatPerson;
    last: ChatMessage;
    unread: number;
    request: boolean;
}

export interface Inbox {
    items: ChatSummary[];
    unread: number;
    cursor: number;
    signalCursor: number;
    requests: number;
}

export interface CallSignal {
    id: number;
    from: string;
    callId: string;
    kind: string;
    payload: string | null;
}

export interface CallDrain {
    signals: CallSignal[];
    accepted: string | null;
}

export interface CallToast {
    callId: string;
    username: string;
    displayName: string;
    avatarUrl: string | null;
}

export interface MessageToast {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    text: string;
    community?: CommunityPlace;
}

export interface CommunityPlace {
    server: string;
    channel: string;
    place: string;
}

export interface PickedFile {
    token: string;
    name: string;
    size: number;
}

export interface PickedImage {
    token: string;
    name: string;
    preview: string;
}

export interface Gifs {
    available: boolean;
    items: Gif[];
}

export interface Gif {
    id: string;
    title: string;
    width: number;
    height: number;
}
