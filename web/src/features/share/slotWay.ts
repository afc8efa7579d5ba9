// Raw pictures, fetched from the native side's slots and written into a generated track.

import { cardPictures } from "./cardPictures";
import { COLOURS, type LoadedSlot } from "./loadSlot";
import { slotLoader } from "./slotLoader";
import { decodeJpeg, newestOnly, type PictureWay } from "./way";

declare const MediaStreamTrackGenerator: new (options: { kind: "video" }) => MediaStreamTrack & {
    writable: WritableStream<VideoFrame>;
};

const STILL = 900; // ms without a new picture, after which the other side would see the video stall

export function slotWay(quality: string, onFirst: () => void): PictureWay | null {
    if (typeof MediaStreamTrackGenerator === "undefined" || !globalThis.VideoFrame) return null;
    const track = new MediaStreamTrackGenerator({ kind: "video" });
    const writer = track.writable.getWriter();
    const stamp = timestamps();
    let stopped = false;
    let last: { frame: VideoFrame; at: number } | null = null;
    let sequenceBefore: number | null = null;
    let newestShown: number | null = null;

    function write(frame: VideoFrame) {
        if (stopped) return frame.close();
        last?.frame.close();
        last = { frame: frame.clone(), at: performance.now() };
        if ((writer.desiredSize ?? 0) <= 0) return frame.close(); // if no other follows, it comes as the still picture
        writer.write(frame).catch(() => frame.close());
        onFirst();
    }

    const card = cardPictures(quality, () => write(placeholder(stamp())));

    function takeSlot(slot: LoadedSlot, sequence: number) {
        const gap = slot.sequence !== sequence || (sequenceBefore !== null && sequence !== (sequenceBefore + 1) % 2 ** 32);
        sequenceBefore = sequence;
        if (slot.format === "H264") return card?.take(slot, gap);
        card?.setInUse(false);
        // Beside a game every slot may be used again before it is fetched. A later picture is as good, in its turn.
        if (slot.frame && (newestShown === null || ((slot.sequence - newestShown) | 0) > 0)) {
            newestShown = slot.sequence;
            write(new VideoFrame(slot.frame, { timestamp: stamp(slot.time) }));
        }
        slot.frame?.close();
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

    let loader: ReturnType<typeof slotLoader> | undefined;
    return {
        raw: true,
        encoded: card !== null,
        take(message) {
            if (message.kind === "slots") loader = slotLoader(message, takeSlot);
            else if (message.kind === "notice") loader?.load(message);
            else void takeJpeg(message.bytes);
        },
        track: () => track,
        carry: card?.carry,
        stop() {
            stopped = true;
            clearInterval(timer);
            card?.stop();
            loader?.stop();
            last?.frame.close();
            last = null;
            writer.close().catch(() => {});
            track.stop();
        },
    };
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
