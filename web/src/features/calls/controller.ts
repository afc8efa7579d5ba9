// One side of a call with one person, from ringing to hanging up; afterwards it is ready for the next call.

import { reactive } from "vue";
import type { CallSignal } from "@/bridge";
import { errorText } from "@/text/errors";
import { CallShare } from "../share/callShare";
import type { ShareChoice } from "../share/choices";
import { microphoneProblem } from "../voice/microphone";
import { applySink, onTuning, playedAt, tuneReceiver, tuneSender } from "../voice/tuning";
import type { CallAdapter } from "./adapter";
import { CallLine } from "./callLine";
import { Negotiation } from "./negotiation";

const RING_TIME = 45_000;
const CONNECT_TIME = 45_000;
const RECONNECT_TIME = 12_000;
const NOTE_TIME = 4000;

const UNREACHABLE = "Pexlo could not be reached. Check the connection.";
const NEVER_SHOWN = "The shared screen did not get through.";
const LOST = "The connection was lost.";
const NEVER_CONNECTED = "The call could not be connected. One of the two networks may not allow calls between computers.";

const idleState = () => ({
    phase: "idle" as "idle" | "calling" | "ringing" | "connecting" | "connected",
    callId: null as string | null,
    incoming: false,
    seconds: 0,
    muted: false,
    remoteMuted: false,
    remoteSharing: false,
    /** From 0 to 1. */
    localLevel: 0,
    remoteLevel: 0,
    /** Why the last call ended: what went wrong, or a few words that go by themselves. */
    problem: null as string | null,
    note: null as string | null,
});

type Timer = ReturnType<typeof setTimeout>;

/** What one call holds. Whoever has waited for something looks whether it is still the controller's. */
interface Call {
    id: string;
    line: CallLine;
    /** Made while the microphone opens or the other side rings; it is silent until it is given something to send. */
    prepared?: Promise<RTCPeerConnection | undefined>;
    microphone?: Awaited<ReturnType<CallAdapter["microphone"]>>;
    connection?: RTCPeerConnection;
    negotiation?: Negotiation;
    remoteLevel?: () => number;
    connectedAt?: number;
    /** What came with the other side's "accept": their other PCs, which hear our offers too, are to know. */
    accepted?: string | null;
    /** To begin with, once it is connected. */
    firstShare?: ShareChoice;
    /** The line is down, and its time to come back runs. */
    broken?: boolean;
    restarted?: boolean;
    /** What ends the call unless it moves on in time. */
    deadline?: Timer;
    cleanUps: (() => void)[];
    /** Settles with the call, since what a closed connection was asked never does. */
    ended: Promise<void>;
}

interface Ending {
    note?: string;
    problem?: string;
    /** What plays is not this page's to stop. */
    keepTone?: boolean;
}

export class CallController {
    readonly state = reactive(idleState());

    private call: Call | null = null;
    private audio: HTMLAudioElement | null = null;
    private seen = new Set<number>();
    private handling = Promise.resolve() as Promise<unknown>;
    private noteTimer?: Timer;

    constructor(
        private readonly adapter: CallAdapter,
        readonly share = new CallShare(),
    ) {}

    /** The element that plays the other side's voice. */
    attachAudio(element: HTMLAudioElement) {
        this.audio = element;
    }

    async start() {
        if (this.call) return;
        const call = this.begin(newCallId(), "calling");
        this.takeOver(call);
        if (!(await this.openMicrophone(call))) return;
        this.adapter.tone("ringback");
        this.setDeadline(call, RING_TIME, () => this.end({ note: "No answer" }));
        if (!(await call.line.say("invite")) && this.call === call && this.state.phase === "calling")
            this.end({ problem: UNREACHABLE });
    }

    async accept() {
        const call = this.call;
        if (!call || this.state.phase !== "ringing") return;
        this.beginConnecting(call);
        this.takeOver(call);
        if (!(await this.openMicrophone(call)) || !(await this.connect(call))) return;
        if (!(await call.line.say("accept")) && this.call === call) this.end({ problem: UNREACHABLE });
    }

    /** The ringing is over without us: it was declined or answered elsewhere, or its time has passed. */
    dismiss() {
        if (this.state.phase === "ringing") this.end({ keepTone: true });
    }

    hangup() {
        if (this.call) this.end(this.state.phase === "connected" ? { note: "Call ended" } : {});
    }

    setMuted(muted: boolean) {
        if (!this.call) return;
        this.state.muted = muted;
        for (const track of this.call.microphone?.stream.getTracks() ?? []) track.enabled = !muted;
        if (this.state.phase === "connected") void this.call.line.say("state", { muted });
    }

    /** In a call that is not connected yet, as soon as it is. */
    async startShare(choice: ShareChoice) {
        const call = this.call;
        if (!call) return;
        if (this.state.phase !== "connected") return void (call.firstShare = choice);
        this.state.problem = null;
        await this.share.start(choice, {
            connection: call.connection!,
            negotiate: () => void call.negotiation!.offer(),
            tell: (share) => void call.line.say("state", { share }),
            complain: (problem) => (this.state.problem = problem),
        });
    }

    /** Takes the other side's signals one after the other, each of them once. */
    handle(signal: CallSignal) {
        if (this.seen.has(signal.id)) return;
        this.seen.add(signal.id);
        if (this.seen.size > 600) this.seen = new Set([...this.seen].slice(-300));
        // A signal that makes no sense costs itself and nothing else.
        this.handling = this.handling.then(() => Promise.race([this.take(signal), this.call?.ended])).catch(() => {});
    }

    /** Settles when the signals that have come so far are handled. */
    handled() {
        return this.handling;
    }

    dispose() {
        if (this.state.phase === "ringing") this.dismiss();
        else this.hangup();
        clearTimeout(this.noteTimer);
    }

    private async take({ callId, kind, payload }: CallSignal) {
        const call = this.call;
        if (kind === "invite" && !call) return this.ring(callId);
        if (kind === "invite" && callId !== call?.id) return void this.adapter.signal(callId, "busy").catch(() => {});
        if (callId !== call?.id) return;

        const calling = this.state.phase === "calling";
        if (kind === "accept" && calling) {
            call.accepted = payload;
            this.beginConnecting(call);
            // Not waited for: a hang-up must not queue behind a slow service, and nothing else comes before our offer.
            void this.connect(call);
        } else if (kind === "decline" && calling) {
            this.end({ note: "Call declined" });
        } else if (kind === "busy" && calling) {
            this.end({ note: "Busy" });
        } else if (kind === "cancel" && this.state.incoming) {
            // With a payload it was the caller's offer to another PC of this account.
            this.end({ note: payload ? "Answered on another PC" : "Missed call", keepTone: true });
        } else if (kind === "hangup") {
            this.end({ note: "Call ended" });
        } else if (kind === "offer" || kind === "answer") {
            const { sdp } = JSON.parse(payload!);
            if (typeof sdp === "string") await call.negotiation?.takeDescription(kind, sdp);
        } else if (kind === "candidate") {
            await call.negotiation?.takeCandidate(JSON.parse(payload!));
        } else if (kind === "state") {
            const { muted, share } = JSON.parse(payload!);
            if (typeof muted === "boolean") this.state.remoteMuted = muted;
            if (typeof share === "boolean") this.followRemoteShare(share);
        }
    }

    private begin(id: string, phase: "calling" | "ringing") {
        clearTimeout(this.noteTimer);
        Object.assign(this.state, idleState(), { phase, callId: id, incoming: phase === "ringing" });
        const cleanUps: Call["cleanUps"] = [];
        const line = new CallLine(this.adapter, id, () => this.call === call);
        const call: Call = { id, line, cleanUps, ended: new Promise((settle) => cleanUps.push(settle)) };
        return (this.call = call);
    }

    private ring(id: string) {
        this.setDeadline(this.begin(id, "ringing"), RING_TIME, () => this.dismiss());
    }

    /** From here on the call is this page's, and no longer only the program's ringing. */
    private takeOver(call: Call) {
        this.adapter.setActive(call.id);
        call.cleanUps.push(() => this.adapter.setActive(null));
        call.prepared = this.prepareConnection(call);
        call.prepared.catch(() => {}); // tried again, and told, when the connection is needed
    }

    /** None when the call is over afterwards. */
    private async prepareConnection(call: Call) {
        const { iceServers, iceTransportPolicy } = await this.adapter.ice();
        if (this.call !== call) return;
        const connection = this.adapter.connection({
            iceServers: iceServers ?? [],
            iceTransportPolicy: iceTransportPolicy ?? "all",
            bundlePolicy: "max-bundle",
        });
        call.cleanUps.push(() => connection.close());
        return connection;
    }

    private beginConnecting(call: Call) {
        this.adapter.tone("none");
        this.state.phase = "connecting";
        this.setDeadline(call, CONNECT_TIME, () => this.lose());
    }

    /** False when the call is over afterwards. */
    private async openMicrophone(call: Call) {
        try {
            call.microphone = await this.adapter.microphone();
        } catch (failure) {
            if (this.call === call) this.end({ problem: microphoneProblem(failure) });
            return false;
        }
        const { stream, measure, close } = call.microphone;
        if (this.call !== call) {
            close();
            return false;
        }
        this.setMuted(this.state.muted);
        const localLevel = measure(stream);
        const meters = setInterval(() => {
            this.state.localLevel = this.state.muted ? 0 : Math.min(1, 5 * localLevel());
            this.state.remoteLevel = Math.min(1, 5 * (call.remoteLevel?.() ?? 0));
        }, 90);
        call.cleanUps.push(close, () => clearInterval(meters));
        return true;
    }

    /** False when the call is over afterwards. */
    private async connect(call: Call) {
        try {
            call.connection = await call.prepared!.catch(() => this.prepareConnection(call));
        } catch (failure) {
            const explained = String(failure).startsWith("said:");
            if (this.call === call) this.end({ problem: explained ? errorText(failure) : UNREACHABLE });
            return false;
        }
        const { connection } = call;
        if (!connection || this.call !== call) return false;
        call.negotiation = new Negotiation(connection, !this.state.incoming, {
            say: (kind, payload) =>
                call.line.say(kind, kind === "offer" ? { ...payload, accepted: call.accepted ?? undefined } : payload),
            rewrite: (sdp) => this.share.rewrite(sdp),
            unheard: (kind) => this.call === call && this.goUnheard(kind),
            unanswered: () => this.call === call && this.share.fail(UNREACHABLE),
        });
        connection.onconnectionstatechange = () => this.followConnection(call, connection);
        connection.ontrack = (event) => this.share.takeTrack(event) || this.takeVoice(call, event);

        const { stream } = call.microphone!;
        const senders = stream.getTracks().map((track) => connection.addTrack(track, stream));
        const tune = () => senders.forEach(tuneSender);
        // A sender takes its settings only once the two sides have agreed on something.
        connection.onsignalingstatechange = () => connection.signalingState === "stable" && tune();
        call.cleanUps.push(onTuning(tune));
        return true;
    }

    private takeVoice(call: Call, { track, receiver }: RTCTrackEvent) {
        const voice = new MediaStream([track]);
        const audio = this.audio ?? new Audio();
        audio.srcObject = voice;
        audio.play().catch(() => {});
        call.remoteLevel = call.microphone!.measure(voice);
        const tune = () => {
            tuneReceiver(receiver);
            audio.volume = playedAt();
            void applySink(audio);
        };
        call.cleanUps.push(onTuning(tune), () => {
            audio.srcObject = null;
            // The chosen speakers may be pulled out before the next call, and it must not begin with them then.
            audio.setSinkId("").catch(() => {});
        });
    }

    private followConnection(call: Call, connection: RTCPeerConnection) {
        const now = connection.connectionState;
        if (now === "connected") {
            clearTimeout(call.deadline);
            call.broken = false;
            if (this.state.phase !== "connected") this.connected(call);
        } else if (now === "failed" && call.restarted) {
            this.lose();
        } else if (now === "failed" || now === "disconnected") {
            if (!call.broken) this.setDeadline(call, RECONNECT_TIME, () => this.lose());
            call.broken = true;
            call.restarted ||= now === "failed";
            if (now === "failed") connection.restartIce();
        }
    }

    private connected(call: Call) {
        this.state.phase = "connected";
        call.connectedAt = performance.now();
        this.adapter.tone("connected");
        if (this.state.muted) this.setMuted(true);
        const ticking = setInterval(() => (this.state.seconds = Math.round(secondsOf(call))), 1000);
        call.cleanUps.push(
            () => clearInterval(ticking),
            () => this.share.reset(),
        );
        if (call.firstShare) void this.startShare(call.firstShare);
    }

    private lose() {
        this.end({ problem: this.state.phase === "connected" ? LOST : NEVER_CONNECTED });
    }

    private goUnheard(kind: "offer" | "answer") {
        if (this.state.phase !== "connected") this.end({ problem: UNREACHABLE });
        else if (kind === "offer") this.share.fail(UNREACHABLE);
        else this.state.problem = UNREACHABLE;
    }

    private followRemoteShare(isOn: boolean) {
        if (isOn) this.state.problem = null;
        else if (this.state.remoteSharing && !this.share.state.remoteVideo) this.state.problem = NEVER_SHOWN;
        if (!isOn) this.share.remoteStopped();
        this.state.remoteSharing = isOn;
    }

    private end({ note, problem, keepTone }: Ending = {}) {
        const call = this.call!;
        this.call = null;
        clearTimeout(call.deadline);
        if (!keepTone) this.adapter.tone(this.state.phase === "connected" ? "ended" : "none");
        for (const cleanUp of call.cleanUps.reverse()) cleanUp();
        Object.assign(this.state, idleState(), { note: note ?? null, problem: problem ?? null });
        this.noteTimer = setTimeout(() => (this.state.note = null), NOTE_TIME);
    }

    private setDeadline(call: Call, time: number, missed: () => void) {
        clearTimeout(call.deadline);
        call.deadline = setTimeout(missed, time);
    }
}

function secondsOf({ connectedAt }: Call) {
    return connectedAt === undefined ? 0 : (performance.now() - connectedAt) / 1000;
}

function newCallId() {
    return `c${[...crypto.getRandomValues(new Uint8Array(12))].map((byte) => byte.toString(16).padStart(2, "0")).join("")}`;
}
