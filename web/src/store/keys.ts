// Whether this PC has the account's encryption keys, and the dialog that hands them to a phone.

import { shallowReactive } from "vue";
import { invoke, type E2eStatus, type LinkFlow } from "@/bridge";
import { errorText } from "@/text/errors";

const PUT_AWAY = "pexlo.keysNotice.putAway";
const DAY = 24 * 60 * 60_000;

export const keys = shallowReactive({
    status: null as E2eStatus | null,
    problem: null as string | null,
    phoneDialog: false,
    /** A device has asked for the keys; the dialog takes this once. */
    phoneRequest: null as LinkFlow | null,
    /** Until the keys are here, or for a day: each time the notice comes, it asks the phone. */
    noticePutAway: Date.now() - Number(globalThis.localStorage?.getItem(PUT_AWAY)) < DAY,
    /** The settings show the way to the keys themselves. */
    shownInSettings: false,
});

export function putNoticeAway() {
    keys.noticePutAway = true;
    localStorage.setItem(PUT_AWAY, String(Date.now()));
}

function bringNoticeBack() {
    keys.noticePutAway = false;
    localStorage.removeItem(PUT_AWAY);
}

let readings = 0;

export async function readKeys() {
    const number = ++readings; // The first reading waits for the set-up, and may be overtaken.
    try {
        const status = await invoke("e2e_status");
        if (number !== readings) return;
        Object.assign(keys, { status, problem: null });
        if (status.state === "ready") bringNoticeBack(); // the next one tells of other keys
    } catch (failure) {
        if (number === readings) keys.problem = errorText(failure);
    }
}

export function askAboutPhone(request: LinkFlow) {
    keys.phoneRequest = request;
    keys.phoneDialog = true;
}

/** A device may have asked while no page was there to hear it. */
export async function takeWaitingPhone() {
    const flow = await invoke("link_state").catch(() => null);
    if (flow?.kind === "phone" && flow.stage === "confirm") askAboutPhone(flow);
}

export function forgetKeys() {
    readings++;
    bringNoticeBack();
    Object.assign(keys, { status: null, problem: null, phoneDialog: false, phoneRequest: null });
}
