// One hand-over of the keys, in either direction, as a panel or a dialog shows it.

import { computed, onScopeDispose, ref, shallowRef } from "vue";
import { invoke, listen, type LinkFlow } from "@/bridge";
import { useCountdown } from "@/kit/countdown";
import { errorText } from "@/text/errors";

export const DID_NOT_WORK = "That did not work - try again.";

/** The program has one flow at a time: only whoever began the last may cancel it. */
let latest: symbol | null = null;

export function useLinkFlow(start: () => Promise<LinkFlow>) {
    const flow = shallowRef<LinkFlow | null>(null);
    const opening = ref(false);
    const problem = ref<string | null>(null);
    const countdown = useCountdown();
    let own: symbol | null = null;
    let stopListening: (() => void) | null = null;
    let heardWhileOpening = false;

    function begin() {
        problem.value = null;
        flow.value = null;
        stopListening ??= listen("link:changed", (changed) => {
            if (opening.value) heardWhileOpening = true;
            else if (!flow.value || changed.kind === flow.value.kind) take(changed);
        });
        return (latest = own = Symbol());
    }

    async function open() {
        const attempt = begin();
        opening.value = true;
        try {
            let opened = await start();
            // The other device can be quicker than the answer.
            while (heardWhileOpening) {
                heardWhileOpening = false;
                opened = await invoke("link_state");
            }
            if (attempt === own) take(opened);
            else if (attempt === latest) cancel(); // the answer came after the view had gone
        } catch (failure) {
            if (attempt === own) problem.value = errorText(failure);
        }
        if (attempt === own) opening.value = false;
    }

    /** Goes on with a flow that the program began by itself. */
    function adopt(begun: LinkFlow) {
        begin();
        opening.value = false;
        take(begun);
    }

    function take(next: LinkFlow) {
        if (next.expiresAt && next.expiresAt !== flow.value?.expiresAt) countdown.start(next.expiresAt);
        flow.value = next;
    }

    function close() {
        countdown.stop();
        stopListening?.();
        if (own === latest && flow.value && flow.value.stage !== "done") cancel();
        stopListening = own = flow.value = null;
        opening.value = false;
    }

    function cancel() {
        invoke("link_cancel").catch(() => {});
    }

    onScopeDispose(close);

    const stage = computed(() => flow.value?.stage ?? null);
    const lit = computed(() => (stage.value === "showing" ? countdown.lit.value : 0));
    return { flow, stage, opening, problem, clock: countdown.clock, lit, open, adopt, take, close };
}
