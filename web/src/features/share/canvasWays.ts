// JPEG pictures drawn on a canvas, whose stream is the video.

import { decodeJpeg, newestOnly, type PictureWay } from "./way";

export function workerWay(rate: number, onFirst: () => void): PictureWay | null {
    const canvas = document.createElement("canvas");
    if (!globalThis.Worker || !globalThis.OffscreenCanvas || !canvas.transferControlToOffscreen) return null;
    const worker = new Worker("/share-draw.worker.js");
    const offscreen = canvas.transferControlToOffscreen();
    worker.onmessage = ({ data }) => data.type === "first" && onFirst();
    worker.postMessage({ type: "init", canvas: offscreen }, [offscreen]);
    return {
        raw: false,
        encoded: false,
        take(message) {
            if (message.kind === "jpeg") worker.postMessage({ type: "frame", bytes: message.bytes }, [message.bytes]);
        },
        track: () => canvas.captureStream?.(rate).getVideoTracks()[0],
        stop: () => worker.postMessage({ type: "stop" }),
    };
}

export function pageThreadWay(rate: number, onFirst: () => void): PictureWay | null {
    const canvas = document.createElement("canvas");
    const context = canvas.getContext("2d", { alpha: false });
    if (!context) return null;
    let track: CanvasCaptureMediaStreamTrack | undefined;
    const draw = newestOnly(async (bytes: ArrayBuffer) => {
        const picture = await decodeJpeg(bytes);
        const { width, height } = picture;
        if (canvas.width !== width || canvas.height !== height) Object.assign(canvas, { width, height });
        context.drawImage(picture, 0, 0);
        picture.close();
        onFirst();
    });
    // Keeps a still picture coming. The engine gives a frame only of a canvas that was drawn on.
    const timer = setInterval(() => {
        context.drawImage(canvas, 0, 0);
        track?.requestFrame();
    }, 1000);
    return {
        raw: false,
        encoded: false,
        take(message) {
            if (message.kind === "jpeg") void draw(message.bytes);
        },
        track: () => (track = canvas.captureStream?.(rate).getVideoTracks()[0] as CanvasCaptureMediaStreamTrack | undefined),
        stop: () => clearInterval(timer),
    };
}
