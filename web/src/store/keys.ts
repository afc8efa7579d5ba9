// Whether this PC has the account's encryption keys, and the dialog that hands them to a phone.

import { shallowReactive } from "vue";
import { invoke, type E2eStatus, type LinkFlow } from "@/bridge";
import { errorText } from "@/text/errors";

export const keys = shallowReactive({
    status: null as E2eStatus | null,
    problem: null as string | null,
    phoneDialog: false,
    /** A device has asked for the keys; the dialog takes this once. */
    phoneRequest: null as LinkFlow | null,
    /** For this run. */
    noticePutAway: false,
    /** The settings show the way to the keys themselves. */
    shownInSettings: false,
});

let readings = 0;

export async function readKeys() {
    const number = ++readings; // The first reading waits for the set-up, and may be overtaken.
    try {
        const status = await invoke("e2e_status");
        if (number === readings) Object.assign(keys, { status, problem: null });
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
    Object.assign(keys, { status: null, problem: null, phoneDialog: false, phoneRequest: null, noticePutAway: false });
}
