import { addressKey, type E2eStatus, type LinkFlow } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";
import { demoState } from "@/bridge/demo/world";
import { codeOf } from "../pairing/demo";

const KEY_ROWS =
    "1fd057f 1051541 1756c5d 175e85d 174135d 1050641 1fd557f e200 19c1c2f 140b769 1461035 1c1664d 75c48 1a12b3a 4e3742 3a698d 1b4d7f7 12f19 1fcef58 1054117 17575f7 174bb47 1748dda 10596cf 1fd751d";
const RECOVERY_KEY = "4F7K-Q2QD-MX3C-7HJR-W3TN-5VBL-Z6YE-AU2P";

/** "&keys=": restore (they are on other devices), replaced (by ones that this PC does not know), offer (on this PC alone), asked (a phone wants them). */
const asked = addressKey("keys");

const status: E2eStatus = {
    state: asked === "restore" || asked === "replaced" ? "restore" : "ready",
    replaced: asked === "replaced",
    recoveryPending: asked === "offer" || demoState !== "full",
    offerPhone: asked === "offer",
    generation: 1,
};

const IDLE: LinkFlow = { kind: "", stage: "idle", qr: null, expiresAt: null, device: null, problem: null, code: null };
let flow = IDLE;

function begin(kind: string, rest: Partial<LinkFlow>) {
    return (flow = { ...IDLE, kind, stage: "showing", expiresAt: new Date(Date.now() + 10 * 60_000).toISOString(), ...rest });
}

function change(rest: Partial<E2eStatus>) {
    Object.assign(status, rest);
    emit("e2e:changed");
    return status;
}

if (asked === "asked")
    begin("phone", { stage: "confirm", code: "402917", device: { name: "Mira's phone", platform: "ANDROID" } });

export const answers: DemoAnswers = {
    e2e_status: () => status,
    e2e_recovery_key: () => ({ key: RECOVERY_KEY, qr: codeOf(KEY_ROWS) }),
    e2e_recovery_copy: () => null,
    e2e_confirm_recovery: () => (change({ recoveryPending: false, offerPhone: false }), null),
    e2e_reset: () => change({ state: "ready", recoveryPending: true, offerPhone: true, generation: status.generation + 1 }),
    e2e_restore({ key }) {
        if (key !== RECOVERY_KEY) throw "said:That recovery key does not open this account's keys.";
        return change({ state: "ready" });
    },

    e2e_seal_kept: ({ text }) => text,
    e2e_open_kept: ({ sealed }) => sealed,

    link_state: () => flow,
    link_unlock_ask: () => begin("unlock", {}),
    link_unlock_start: () => begin("unlock", { qr: codeOf(KEY_ROWS) }),
    link_phone_start: () => begin("phone", { qr: codeOf(KEY_ROWS) }),
    link_phone_answer: ({ allow }) => (flow = allow ? { ...flow, stage: "done" } : IDLE),
    link_cancel: () => ((flow = IDLE), null),
    link_offer_seen: () => (change({ offerPhone: false }), null),
};
