// Pictures that the graphics card has encoded. The engine encodes a tiny placeholder for each, and a transform on the
// connection (public/share-encoded.worker.js) swaps the two. The card learns from here what the connections can carry.

import { tellEncoder } from "./backend";
import type { Slot } from "./messages";
import { frameRateOf, limitsOf } from "./quality";

/** The call's controller reads the flag: such a sender's own encoder does next to nothing. */
export type ShareSender = RTCRtpSender & { pexloEncodedOnce?: boolean };

const BETWEEN_KEYS = 1000;
const QUIET_CHECKS = 4; // after which a connection that sends nothing limits nobody

/** None where the engine takes no transforms. */
export function cardPictures(quality: string, writePlaceholder: () => void) {
    if (!globalThis.RTCRtpScriptTransform) return null;
    const worker = new Worker("/share-encoded.worker.js");
    const senders = new Map<ShareSender, { packets: number; quiet: number }>();
    const { maxBitrate } = limitsOf(quality);
    let budget = maxBitrate;
    let allowed = true;
    let inUse = false;

    const keys = spaced(BETWEEN_KEYS, 1, () => tellEncoder({ key: true }));
    const placeholders = spaced(1000 / (2 * frameRateOf(quality)) + 1, 4, writePlaceholder);
    const timer = setInterval(() => void tellBudget().catch(() => {}), 1000);

    worker.onmessage = ({ data }) => {
        if (data.key && allowed) keys.ask();
        // On a narrow line the engine drops them on purpose.
        if (data.more && inUse && budget > 0.3 * maxBitrate) placeholders.ask();
    };

    function setInUse(on: boolean) {
        if (inUse === on) return;
        inUse = on;
        worker.postMessage({ encoded: on });
        for (const sender of senders.keys()) sender.pexloEncodedOnce = on;
    }

    function take(slot: Slot, gap: boolean) {
        if (!allowed) return;
        setInUse(true);
        if (gap || !slot.whole) {
            worker.postMessage({ gap: true });
            return keys.ask();
        }
        const picture = slot.bytes.slice().buffer;
        worker.postMessage({ picture, key: slot.key }, [picture]);
        placeholders.ask();
    }

    function carry(sender: ShareSender) {
        if (!allowed || senders.has(sender)) return;
        sender.transform = new RTCRtpScriptTransform(worker, { kind: "pexlo-share" });
        sender.pexloEncodedOnce = inUse;
        senders.set(sender, { packets: 0, quiet: 0 });
    }

    async function tellBudget() {
        for (const sender of senders.keys()) if (!sender.track) senders.delete(sender);
        if (!allowed || senders.size === 0) return;
        const codecs = [...senders.keys()].flatMap((sender) => sender.getParameters().codecs[0] ?? []);
        if (codecs.some(({ mimeType }) => mimeType.toLowerCase() !== "video/h264")) {
            allowed = false;
            setInUse(false);
            return tellEncoder({ encoded: false });
        }
        budget = Math.min(maxBitrate, ...(await Promise.all([...senders.keys()].map(limitOf))));
        const high = codecs.every(({ sdpFmtpLine }) => /profile-level-id=64/.test(sdpFmtpLine ?? ""));
        if (allowed) tellEncoder({ kbps: Math.round(budget / 1000), high });
    }

    async function limitOf(sender: ShareSender) {
        const seen = senders.get(sender)!;
        const stats = new Map<string, any>();
        (await sender.getStats()).forEach((entry, id) => stats.set(id, entry));
        const ofType = (type: string) => [...stats.values()].find((entry) => entry.type === type);
        const packets = ofType("outbound-rtp")?.packetsSent ?? 0;
        seen.quiet = packets === seen.packets ? seen.quiet + 1 : 0;
        seen.packets = packets;
        if (seen.quiet >= QUIET_CHECKS) return Infinity;
        const available = stats.get(ofType("transport")?.selectedCandidatePairId)?.availableOutgoingBitrate ?? Infinity;
        return Math.min(sender.getParameters().encodings[0]?.maxBitrate ?? Infinity, 0.75 * available);
    }

    function stop() {
        allowed = false;
        clearInterval(timer);
        keys.stop();
        placeholders.stop();
        for (const sender of senders.keys()) Object.assign(sender, { transform: null, pexloEncodedOnce: false });
        senders.clear();
        worker.terminate();
    }

    return { take, carry, stop, setInUse, inUse: () => inUse };
}

/** Does something when asked, but never sooner than `pause` after the last time; `most` askings may wait. */
function spaced(pause: number, most: number, work: () => void) {
    let waiting = 0;
    let timer: ReturnType<typeof setTimeout> | null = null;
    function next() {
        timer = null;
        if (waiting === 0) return;
        waiting--;
        timer = setTimeout(next, Math.ceil(pause));
        work();
    }
    return {
        ask() {
            waiting = Math.min(most, waiting + 1);
            if (timer === null) next();
        },
        stop: () => void (waiting = 0),
    };
}
