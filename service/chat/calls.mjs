// Calls between two people: the service passes their signals on, and notes in the conversation how a call ended.

import * as is from "../server/checks.mjs";
import { refuse } from "../server/http.mjs";
import { addMessage, messageFor } from "./messages.mjs";
import { sendSignal } from "./signals.mjs";

const signalKinds = ["invite", "accept", "decline", "cancel", "hangup", "offer", "answer", "candidate", "busy", "state"];

export const calls = {
    "POST A/app/calls/signal": signal,
    "POST A/app/calls/record": record,
    // On one machine or in one home, two PCs find each other without help.
    "GET A/app/calls/ice": () => ({ iceServers: [], iceTransportPolicy: "all" }),
};

function signal({ world, me, body }) {
    const { to, callId, kind, payload } = is.checked(body, {
        callId: is.text,
        kind: is.oneOf(...signalKinds),
        payload: is.orNull(is.text),
        to: is.text,
    });
    if (!/^[A-Za-z0-9_-]{8,64}$/.test(callId)) refuse(400, "This call has no proper name.");
    sendSignal(world, world.account(to).username, { from: me.username, callId, kind, payload });
    world.onSignal?.({ from: me.username, to, callId, kind });
}

function record({ world, me, body }) {
    const { to, outcome, seconds, ref } = is.checked(body, {
        outcome: is.oneOf("declined", "missed", "ended"),
        ref: is.text,
        seconds: is.whole,
        to: is.text,
    });
    if (seconds < 0 || seconds > 86_400) refuse(400, "No call is that long.");
    const text = outcome === "ended" ? `ended:${seconds}` : outcome;
    return messageFor(
        world,
        me,
        addMessage(world, { from: me.username, to: world.account(to).username, kind: "CALL", body: text, ref }),
    );
}
