import type { DemoAnswers } from "@/bridge/demo";
import { PEOPLE } from "@/bridge/demo/people";

const rings = new URLSearchParams(location.search).has("rings");

export const answers: DemoAnswers = {
    call_person: ({ username }) => PEOPLE.find((person) => person.username === username) ?? PEOPLE[0]!,
    call_drain: ({ username }) => ({
        signals: rings ? [{ id: 1, from: username, callId: "call-one", kind: "invite", payload: null }] : [],
        accepted: null,
    }),
    call_ice: () => ({ iceServers: [] }),
    call_set_active: () => null,
    call_signal: () => null,
    call_tone: () => null,
};
