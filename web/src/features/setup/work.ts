// Installing, updating and removing go the same way: asked for, at work, then done or failed.

import { ref } from "vue";
import type { SetupProgress } from "@/bridge";
import { listenWhileShown } from "@/bridge/listening";

export function useWork() {
    const step = ref<"ask" | "working" | "done" | "error">("ask");
    const progress = ref<SetupProgress>({ percent: 0, text: "" });
    const problem = ref("");
    listenWhileShown("setup:progress", (reported) => (progress.value = reported));

    function fail(failure: unknown) {
        problem.value = typeof failure === "string" ? failure.replace(/^said:/, "") : "Something went wrong.";
        step.value = "error";
    }

    /** Whether it went well. */
    async function run(work: () => Promise<unknown>) {
        step.value = "working";
        problem.value = "";
        progress.value = { percent: 1, text: "Getting ready" };
        try {
            await work();
        } catch (failure) {
            fail(failure);
            return false;
        }
        step.value = "done";
        return true;
    }

    return { step, progress, problem, run, fail };
}
