// Raw pictures, fetched from the native side's slots and written into a generated track.

import { cardPictures } from "./cardPictures";
import { readSlot, type Slot } from "./messages";
import { decodeJpeg, newestOnly, type PictureWay } from "./way";

declare const MediaStreamTrackGenerator: new (options: { kind: "video" }) => MediaStreamTrack & {
    writable: WritableStream<VideoFrame>;
};

const STILL = 900; // ms without a new picture, after which the other side would see the video stall
const MOST_FETCHES = 2; // one may be slower than a beat
const COLOURS: Record<string, VideoColorSpaceInit> = {
    NV12: { primaries: "bt709", transfer: "iec61966-2-1", matrix: "bt709", fullRange: false },
    BGRX: { primaries: "bt709", transfer: "iec61966-2-1", matrix: "rgb", fullRange: true },
};

export function slotWay(quality: string, onFirst: () => void): PictureWay | null {
    if (typeof MediaStreamTrackGenerator === "undefined" || !globalThis.VideoFrame) return null;
    const track = new MediaStreamTrackGenerator({ kind: "video" });
    const writer = track.writable.getWriter();
    const stamp = timestamps();
    let stopped = false;
    let last: { frame: VideoFrame; at: number } | null = null;
    let sequenceBefore: number | null = null;

    function write(frame: VideoFrame) {
        if (stopped || (writer.desiredSize ?? 0) <= 0) return frame.close();
        last?.frame.close();
        last = { frame: frame.clone(), at: performance.now() };
        writer.write(frame).catch(() => frame.close());
        onFirst();
    }

    const card = cardPictures(quality, () => write(placeholder(stamp())));

    function takeSlot(slot: Slot | null, sequence: number) {
        const gap = sequenceBefore !== null && sequence !== (sequenceBefore + 1) % 2 ** 32;
        if (!slot || stopped) return; // the next one tells of the gap
        sequenceBefore = sequence;
        if (slot.format === "H264") return card?.take(slot, gap);
        card?.setInUse(false);
        if (!slot.whole) return;
        const { format, width: codedWidth, height: codedHeight, planes: layout } = slot;
        const timestamp = stamp(slot.time);
        write(new VideoFrame(slot.bytes, { format, codedWidth, codedHeight, layout, timestamp, colorSpace: COLOURS[format] }));
    }

    const takeJpeg = newestOnly(async (bytes: ArrayBuffer) => {
        const picture = await decodeJpeg(bytes);
        write(new VideoFrame(picture, { timestamp: stamp() }));
        picture.close();
    });

    const timer = setInterval(() => {
        if (last && !card?.inUse() && performance.now() - last.at > STILL)
            write(new VideoFrame(last.frame, { timestamp: stamp() }));
    }, 500);

    let takeNotice: ReturnType<typeof fetchSlots> | undefined;
    return {
        raw: true,
        encoded: card !== null,
        take(message) {
            if (message.kind === "slots") takeNotice = fetchSlots(message, takeSlot);
            else if (message.kind === "notice") takeNotice?.(message);
            else void takeJpeg(message.bytes);
        },
        track: () => track,
        carry: card?.carry,
        stop() {
            stopped = true;
            clearInterval(timer);
            card?.stop();
            last?.frame.close();
            last = null;
            writer.close().catch(() => {});
            track.stop();
        },
    };
}

/** Hands on the slots of notices in their order. While too many are on their way, only the newest notice waits. */
function fetchSlots({ address, header }: { address: string; header: number }, take: (slot: Slot | null, sequence: number) => void) {
    let fetches = 0;
    let waiting: { slot: number; sequence: number } | null = null;
    let before = Promise.resolve();

    return function takeNotice(notice: { slot: number; sequence: number }) {
        waiting = fetches < MOST_FETCHES ? null : notice;
        if (waiting) return;
        fetches++;
        const content = fetchBytes(address + notice.slot);
        before = before
            .then(async () => take(readSlot(await content, header, notice.sequence), notice.sequence))
            .catch(() => {}) // a slot that makes no frame costs that picture
            .then(() => {
                fetches--;
                if (waiting) takeNotice(waiting);
            });
    };
}

// The engine's fetch knows no schemes of the program's own.
function fetchBytes(address: string) {
    return new Promise<ArrayBuffer | null>((resolve) => {
        const request = new XMLHttpRequest();
        request.open("GET", address);
        request.responseType = "arraybuffer";
        request.onloadend = () => resolve(request.response);
        request.send();
    });
}

/** Rising times in the page's microseconds, as far apart as the pictures were captured. */
export function timestamps() {
    let offset: number | null = null;
    let before = -1;
    return (captured: number | null = null) => {
        const now = Math.round(performance.now() * 1000);
        if (captured !== null && (offset === null || Math.abs(captured + offset - now) > 500_000)) offset = now - captured;
        return (before = Math.max(before + 1, captured === null ? now : captured + offset!));
    };
}

const BLACK = new Uint8Array(16 * 24).fill(16).fill(128, 16 * 16);

function placeholder(timestamp: number) {
    return new VideoFrame(BLACK, { format: "NV12", codedWidth: 16, codedHeight: 16, timestamp, colorSpace: COLOURS.NV12 });
}
