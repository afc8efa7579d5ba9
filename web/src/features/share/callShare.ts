// The shared screens of one call: this side's, and the other side's.

import { reactive, watchEffect } from "vue";
import { applySink } from "../voice/tuning";
import type { ShareChoice } from "./choices";
import { openShare, ShareError } from "./openShare";
import { sendShare, withStartBitrate } from "./sending";

const VOLUME = "pexlo.call.shareVolume";

/** What a share needs of its call. */
export interface SharingCall {
    connection: RTCPeerConnection;
    negotiate(): void;
    /** To the other side. */
    tell(sharing: boolean): void;
    complain(problem: string): void;
}

interface OwnShare {
    call: SharingCall;
    quality: string;
    stop?: () => void;
}

const idleState = () => ({
    /** From the choice until the first picture. */
    starting: false,
    sharing: false,
    sharingSound: false,
    ownVideo: null as MediaStream | null,
    remoteVideo: null as MediaStream | null,
    remoteShareSound: false,
    /** Of the other side's share, from 0 to 1. */
    shareVolume: storedVolume(),
    shareMuted: false,
});

export class CallShare {
    readonly state = reactive(idleState());

    private own: OwnShare | null = null;
    private stopRemoteSound?: () => void;

    constructor(private readonly open = openShare) {}

    async start(choice: ShareChoice, call: SharingCall) {
        if (this.own) return;
        const own: OwnShare = { call, quality: choice.quality };
        this.own = own;
        this.state.starting = true;
        try {
            const share = await this.open(choice);
            if (this.own !== own) return share.stop();
            own.stop = share.stop;
            own.stop = sendShare(call.connection, share, choice.quality, call.negotiate);
            const tracks = share.stream.getVideoTracks();
            tracks[0]!.addEventListener("ended", () => this.own === own && this.stop());
            Object.assign(this.state, {
                starting: false,
                sharing: true,
                sharingSound: share.sound,
                ownVideo: new MediaStream(tracks),
            });
            call.tell(true);
        } catch (failure) {
            if (this.own === own) this.fail(problemOf(failure));
        }
    }

    /** Without a share there is nothing to say. */
    fail(problem: string) {
        this.stop()?.call.complain(problem);
    }

    /** Gives the share that was on. */
    stop() {
        const own = this.own;
        this.own = null;
        own?.stop?.();
        if (this.state.sharing) own?.call.tell(false);
        Object.assign(this.state, { starting: false, sharing: false, sharingSound: false, ownVideo: null });
        return own;
    }

    /** The call is over. */
    reset() {
        this.state.sharing = false; // there is nobody left to tell
        this.stop();
        this.remoteStopped();
        Object.assign(this.state, idleState());
    }

    /** Every description that the other side sends goes through here. */
    rewrite(sdp: string) {
        return this.own ? withStartBitrate(sdp, this.own.quality) : sdp;
    }

    /** A picture, and the sound that comes with one, is a shared screen. False for any other track. */
    takeTrack({ track, streams }: RTCTrackEvent) {
        if (track.kind === "video") {
            const video = (this.state.remoteVideo = new MediaStream([track]));
            track.onended = () => this.state.remoteVideo === video && this.remoteStopped();
        } else if (streams.some((stream) => stream.getVideoTracks().length)) {
            this.playRemoteSound(track);
        } else {
            return false;
        }
        return true;
    }

    remoteStopped() {
        this.stopRemoteSound?.();
        this.state.remoteVideo = null;
    }

    setVolume(volume: number) {
        this.state.shareVolume = Math.min(1, Math.max(0, volume));
        if (volume > 0) this.state.shareMuted = false;
        try {
            localStorage.setItem(VOLUME, String(this.state.shareVolume));
        } catch {
            // It holds for this call.
        }
    }

    setMuted(muted: boolean) {
        this.state.shareMuted = muted;
    }

    private playRemoteSound(track: MediaStreamTrack) {
        this.stopRemoteSound?.();
        const audio = Object.assign(new Audio(), { srcObject: new MediaStream([track]) as MediaStream | null });
        const stopTuning = watchEffect(() => {
            Object.assign(audio, { volume: this.state.shareVolume, muted: this.state.shareMuted });
            void applySink(audio);
        });
        audio.play().catch(() => {});
        const follow = () => (this.state.remoteShareSound = !track.muted);
        track.onmute = track.onunmute = follow;
        follow();
        this.stopRemoteSound = () => {
            stopTuning();
            audio.srcObject = track.onmute = track.onunmute = null;
            this.state.remoteShareSound = false;
            this.stopRemoteSound = undefined;
        };
    }
}

function storedVolume() {
    const volume = Number.parseFloat(localStorage.getItem(VOLUME) ?? "");
    return volume >= 0 && volume <= 1 ? volume : 1;
}

function problemOf(failure: unknown) {
    if (failure instanceof ShareError) return failure.message;
    const name = (failure as Error | undefined)?.name;
    if (name === "NotAllowedError" || name === "AbortError") return "Sharing was not started.";
    if (name === "NotSupportedError") return "This version of the system cannot share the screen from here.";
    return "Could not start sharing the screen.";
}
