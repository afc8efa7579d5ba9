// What a call needs of the program and of the engine. Tests put their own in its place.

import { invoke } from "@/bridge";
import { openMic, type Microphone } from "../voice/microphone";

export type SignalKind =
    "invite" | "accept" | "decline" | "busy" | "cancel" | "hangup" | "offer" | "answer" | "candidate" | "state";
export type Outcome = "missed" | "declined" | "ended";
export type CallTone = "ringback" | "connected" | "ended" | "none";

export interface CallAdapter {
    signal(callId: string, kind: SignalKind, payload?: string): Promise<unknown>;
    record(callId: string, outcome: Outcome, seconds: number): void;
    tone(name: CallTone): void;
    setActive(callId: string | null): void;
    ice(): Promise<RTCConfiguration>;
    microphone(): Promise<Pick<Microphone, "stream" | "measure" | "close">>;
    connection(configuration: RTCConfiguration): RTCPeerConnection;
}

export function programAdapter(username: string): CallAdapter {
    const ignore = () => {};
    return {
        signal: (callId, kind, payload) => invoke("call_signal", { to: username, callId, kind, payload }),
        record: (reference, outcome, seconds) =>
            invoke("call_record", { to: username, outcome, seconds, reference }).catch(ignore),
        tone: (name) => invoke("call_tone", { name }).catch(ignore),
        setActive: (callId) => invoke("call_set_active", { username, callId }).catch(ignore),
        ice: () => invoke("call_ice"),
        microphone: openMic,
        connection: (configuration) => new RTCPeerConnection(configuration),
    };
}
