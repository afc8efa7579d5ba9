// What a call needs of the program and of the engine. Tests put their own in its place.

import { invoke } from "@/bridge";
import { openMic, type Microphone } from "../voice/microphone";

/** What the page says. How a call ends, the program tells. */
export type SignalKind = "invite" | "accept" | "busy" | "offer" | "answer" | "candidate" | "state";
export type CallTone = "ringback" | "connected" | "ended" | "none";

export interface CallAdapter {
    signal(callId: string, kind: SignalKind, payload?: string): Promise<unknown>;
    tone(name: CallTone): void;
    /** None when it is over: the program tells the other side, and writes it into the conversation. */
    setActive(callId: string | null): void;
    ice(): Promise<RTCConfiguration>;
    microphone(): Promise<Pick<Microphone, "stream" | "measure" | "close">>;
    connection(configuration: RTCConfiguration): RTCPeerConnection;
}

export function programAdapter(username: string): CallAdapter {
    const ignore = () => {};
    return {
        signal: (callId, kind, payload) => invoke("call_signal", { to: username, callId, kind, payload }),
        tone: (name) => invoke("call_tone", { name }).catch(ignore),
        setActive: (callId) => invoke("call_set_active", { username, callId }).catch(ignore),
        ice: () => invoke("call_ice"),
        microphone: openMic,
        connection: (configuration) => new RTCPeerConnection(configuration),
    };
}
