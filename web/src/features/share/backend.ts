// The native side of a share.

import { channel, invoke, listen } from "@/bridge";
import type { Arguments } from "@/bridge/native";

export interface ShareStart {
    id: string;
    quality: string;
    onPicture: (message: string | ArrayBuffer) => void;
    onSound?: (pcm: ArrayBuffer) => void;
    raw: boolean;
    leaveVoiceOut: boolean;
    encoded: boolean;
}

export interface ShareBackend {
    /** Resolves with whether the sound is included. */
    start(start: ShareStart): Promise<boolean>;
    stop(): Promise<unknown>;
    /** Until the returned function is called. */
    onEnded(handler: () => void): () => void;
}

export const nativeBackend: ShareBackend = {
    async start({ onPicture, onSound, ...rest }) {
        const sound = channel((message) => onSound?.(typeof message === "string" ? bytesOf(JSON.parse(message)) : message));
        return (await invoke("share_start", { ...rest, frames: channel(onPicture), withSound: !!onSound, sound })).sound;
    },
    stop: () => invoke("share_stop"),
    onEnded: (handler) => listen("share:ended", handler),
};

export function tellEncoder(wishes: Arguments<"share_encoder">) {
    invoke("share_encoder", wishes).catch(() => {});
}

function bytesOf(base64: string) {
    const text = atob(base64);
    const bytes = new Uint8Array(text.length);
    for (let i = 0; i < text.length; i++) bytes[i] = text.charCodeAt(i);
    return bytes.buffer;
}
