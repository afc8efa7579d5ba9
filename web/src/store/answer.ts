// What a view asks the program for when it opens.

import { onActivated, onDeactivated, onScopeDispose, ref, shallowRef } from "vue";
import { errorText } from "@/text/errors";

/** Asks at once, and again whenever `read` is called: an answer stays until the next one, beside the problem of a later
 *  try. */
export function useAnswer<T>(ask: () => Promise<T>, sentenceOf: (failure: unknown) => string = errorText) {
    const answer = shallowRef<T | null>(null);
    const problem = ref<string | null>(null);
    let asked = 0;
    let answered = 0;

    async function read() {
        const turn = ++asked;
        problem.value = null;
        try {
            const latest = await ask();
            if (turn < answered) return; // a later one has overtaken it
            answered = turn;
            answer.value = latest;
            problem.value = null;
        } catch (failure) {
            if (turn > answered) problem.value = sentenceOf(failure);
        }
    }
    void read();

    return { answer, problem, read };
}

/** A page that is left stays as it was: whoever comes back to it sees what is true by then. */
export function onReturn(read: () => unknown) {
    let left = false;
    onDeactivated(() => (left = true));
    onActivated(() => left && read());
}

/** For what people change elsewhere, as in the browser: whoever comes back from there sees it. */
export function useAnswerAfterReturn<T>(ask: () => Promise<T>) {
    const latest = useAnswer(ask);
    addEventListener("focus", latest.read);
    onScopeDispose(() => removeEventListener("focus", latest.read));
    return latest;
}
