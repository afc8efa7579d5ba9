// From the picker's choice to a stream for a call.

import { effectScope, watchEffect } from "vue";
import { prefs } from "@/prefs";
import { nativeBackend, tellEncoder, type ShareBackend } from "./backend";
import { pageThreadWay, workerWay } from "./canvasWays";
import type { ShareChoice } from "./choices";
import { readMessage } from "./messages";
import { frameRateOf } from "./quality";
import { keepReport } from "./report";
import { openShareSound } from "./shareSound";
import { slotWay } from "./slotWay";
import type { PictureWay } from "./way";

/** Its message is a sentence for the user. */
export class ShareError extends Error {}

export interface OpenShare {
    /** Its video track gets the event "ended" when the source is gone. */
    stream: MediaStream;
    sound: boolean;
    /** To be told each sender of the video track. */
    carry(sender: RTCRtpSender): void;
    stop(): void;
}

const FIRST_PICTURE = 5000;
const NO_PICTURE = "The system did not show a picture of that. If it is minimized, bring it back first.";

// A window has one share. The native side replaces it by itself, and a stop for the old one would end the new one.
let giveWay: (() => void) | null = null;

export async function openShare(
    { source, quality, sound: withSound }: ShareChoice,
    backend: ShareBackend = nativeBackend,
): Promise<OpenShare> {
    let way: PictureWay | null = null;
    let sound: Awaited<ReturnType<typeof openShareSound>> = null;
    let video: MediaStreamTrack | undefined;
    let stopped = false;
    let captured = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const following = effectScope(true);

    let onFirst!: () => void;
    let fail!: (error: ShareError) => void;
    const first = new Promise<void>((resolve) => (onFirst = resolve));
    const failed = new Promise<never>((_, reject) => (fail = reject));
    failed.catch(() => {}); // once the share is open, nobody waits for it

    function release() {
        if (stopped) return false;
        stopped = true;
        giveWay = null;
        clearTimeout(timer);
        stopListening();
        following.stop();
        way?.stop();
        sound?.stop();
        way = sound = null;
        video?.stop();
        keepReport(null);
        fail(new ShareError("Sharing was stopped."));
        return true;
    }

    function stop() {
        if (release()) backend.stop().catch(() => {});
    }

    const ending = (how: () => void) => () => {
        how();
        video?.dispatchEvent(new Event("ended"));
    };

    function onPicture(content: string | ArrayBuffer) {
        const message = stopped ? null : readMessage(content);
        if (message?.kind === "report") return keepReport(message.report);
        if (!message) return;
        way?.take(message);
        if (message.kind === "slots") return;
        captured = true;
        clearTimeout(timer);
    }

    async function start() {
        way = chooseWay(quality, onFirst);
        const { raw, encoded } = way;
        const made = withSound ? await openShareSound() : null;
        if (stopped) return made?.stop();
        sound = made;
        const onSound = sound ? (pcm: ArrayBuffer) => sound?.play(pcm) : undefined;
        const { leaveVoiceOut } = prefs.screen;
        if (!(await backend.start({ id: source.id, quality, onPicture, onSound, raw, leaveVoiceOut, encoded }))) {
            sound?.stop();
            sound = null;
        }
        // The native side's time, and not that of this page: beside a busy game it loads and draws slowly.
        if (!stopped && !captured) timer = setTimeout(() => fail(new ShareError(NO_PICTURE)), FIRST_PICTURE);
        await first;
    }

    function finish() {
        clearTimeout(timer);
        video = way?.track();
        if (!video)
            throw new ShareError(stopped ? "Sharing was stopped." : "The picture of the screen could not be sent from here.");
        video.contentHint = "detail";
        following.run(() =>
            watchEffect(() => tellEncoder({ follow: prefs.screen.followClicks, leaveVoiceOut: prefs.screen.leaveVoiceOut })),
        );
        const stream = new MediaStream(sound ? [video, sound.track] : [video]);
        return { stream, sound: sound !== null, carry: (sender: RTCRtpSender) => way?.carry?.(sender), stop };
    }

    giveWay?.();
    giveWay = ending(release);
    const stopListening = backend.onEnded(ending(stop));
    try {
        await Promise.race([start(), failed]);
        return finish();
    } catch (failure) {
        stop();
        throw shareError(failure);
    }
}

function chooseWay(quality: string, onFirst: () => void) {
    const rate = frameRateOf(quality);
    const way =
        (prefs.screen.compatible ? null : slotWay(quality, onFirst)) ?? workerWay(rate, onFirst) ?? pageThreadWay(rate, onFirst);
    if (!way) throw new ShareError("The picture of the screen could not be drawn here.");
    return way;
}

function shareError(failure: unknown) {
    if (failure instanceof ShareError) return failure;
    const text = (failure instanceof Error ? failure.message : String(failure ?? "")).replace(/^said:\s*/, "");
    return new ShareError(/^($|rejected|failed|offline|unpaired)/.test(text) ? "Could not start sharing." : text);
}
