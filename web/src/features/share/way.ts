import type { PictureMessage } from "./messages";

/** One of the ways in which a share's pictures become a video track. */
export interface PictureWay {
    /** What it wants of the native side in place of JPEG files. */
    raw: boolean;
    encoded: boolean;
    take(message: PictureMessage): void;
    /** Asked once, after the first picture. */
    track(): MediaStreamTrack | undefined;
    carry?(sender: RTCRtpSender): void;
    stop(): void;
}

/** Works on one thing at a time; of those that come meanwhile only the newest waits. What fails is skipped. */
export function newestOnly<T>(work: (item: T) => Promise<void>) {
    let waiting: T[] = [];
    let busy = false;
    return async (item: T) => {
        waiting = [item];
        if (busy) return;
        busy = true;
        while (waiting.length) await work(waiting.pop()!).catch(() => {});
        busy = false;
    };
}

export const decodeJpeg = (bytes: ArrayBuffer) => createImageBitmap(new Blob([bytes], { type: "image/jpeg" }));
