// One code after another, until somebody has approved this PC: the store then leaves the view, which cancels what is open.

import { onScopeDispose, ref, shallowRef } from "vue";
import { invoke, listen, type PairingCode } from "@/bridge";
import { useCountdown } from "@/kit/countdown";
import { tellFailure } from "@/store";

export type PairingState = "opening" | "waiting" | "expired" | "failed";

export function usePairing() {
    const state = ref<PairingState>("opening");
    const pairing = shallowRef<PairingCode | null>(null);
    const countdown = useCountdown(() => (state.value = "expired"));
    let gone = false;

    async function open() {
        state.value = "opening";
        pairing.value = null;
        countdown.stop();
        try {
            pairing.value = await invoke("pairing_open");
        } catch {
            state.value = "failed";
            return;
        }
        if (gone) return cancel(); // the answer came after the view had gone
        state.value = "waiting";
        countdown.start(pairing.value.expiresAt);
    }

    function cancel() {
        invoke("pairing_cancel").catch(() => {});
    }

    // The service may give a code up before its time, such as when it was started anew.
    const stop = listen("pairing:expired", (problem) => {
        if (problem) tellFailure(problem);
        if (state.value !== "waiting") return;
        countdown.stop();
        state.value = "expired";
    });

    void open();
    onScopeDispose(() => {
        gone = true;
        stop();
        cancel();
    });

    return { state, pairing, countdown, open };
}
