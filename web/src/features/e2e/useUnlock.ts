// The ways by which the account's keys come to this PC: from the phone, by recovery key, or as new ones.

import { computed, ref, watch } from "vue";
import { invoke } from "@/bridge";
import { errorText, keys, readKeys, tell } from "@/store";
import { useLinkFlow } from "./useLinkFlow";

export function useUnlock(onDone: () => void) {
    // Somebody who knows the password can make new keys and answer for the phone: a PC that had other ones asks nobody.
    const replaced = computed(() => !!keys.status?.replaced);
    const scanning = ref(replaced.value);
    const link = useLinkFlow(() => invoke(scanning.value ? "link_unlock_start" : "link_unlock_ask"));
    const recoveryKey = ref("");
    const busy = ref<"restoring" | "renewing" | null>(null);
    const problem = ref<string | null>(null);
    let done = false;

    function finish() {
        if (done) return;
        done = true;
        void readKeys();
        if (busy.value !== "renewing") tell("Your messages can be read on this PC now.");
        onDone();
    }

    async function attempt(work: "restoring" | "renewing", command: () => Promise<unknown>) {
        if (busy.value) return;
        busy.value = work;
        problem.value = null;
        try {
            await command();
            recoveryKey.value = "";
            link.close();
            finish();
        } catch (failure) {
            problem.value = errorText(failure);
        }
        busy.value = null;
    }

    async function restore() {
        if (recoveryKey.value.trim()) await attempt("restoring", () => invoke("e2e_restore", { key: recoveryKey.value }));
    }

    const startAgain = () => attempt("renewing", () => invoke("e2e_reset"));

    watch(replaced, (now) => now && (scanning.value = true));
    watch(scanning, link.open, { immediate: true });
    // The news of the keys takes the panel away, and may come before the flow's last step.
    watch(
        () => link.stage.value === "done" || keys.status?.state === "ready",
        (there) => there && finish(),
        { flush: "sync" },
    );

    return { link, replaced, scanning, recoveryKey, busy, problem, restore, startAgain };
}
