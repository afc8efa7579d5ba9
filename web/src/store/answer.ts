// What a view asks the program for when it opens.

import { onActivated, onDeactivated, onScopeDispose, ref, shallowRef } from "vue";
import { listenWhileShown } from "@/bridge/listening";
import { errorText } from "@/text/errors";

/** Asks at once, and again whenever `read` is called: an answer stays until the next one, beside the problem of a later
 *  try. */
export function useAnswer<T>(ask: () => Promise<T>, sentenceOf: (failure: unknown) => string = errorText) {
    const answer = shallowRef<T | null>(null);
    const problem = ref<string | null>(null);
    let asked = 0;
    let answered = 0;
    let wasAway = false;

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
            if (turn <= answered) return;
            problem.value = sentenceOf(failure);
            wasAway = String(failure) === "offline";
        }
    }
    void read();
    onceBack(() => problem.value !== null && wasAway, read);

    return { answer, problem, read };
}

/**
 * Both events tell that the service answers: nobody has to press "Try again". The friends change all the time, and what goes
 * on failing is asked for ever more rarely.
 */
export function onceBack(lacks: () => unknown, read: () => unknown) {
    let times = 0;
    let before: unknown;
    listenWhileShown("friends:changed", () => {
        const lack = lacks();
        times = !lack ? 0 : lack === before ? times + 1 : 1;
        before = lack;
        if (Number.isInteger(Math.log2(times))) read(); // the 1st, 2nd, 4th, 8th…
    });
    listenWhileShown("messages:missed", () => lacks() && read());
}

/** The next page of a list that grows at its top: what has moved on to it since the last one is there already. */
export function withMore<T extends { id: string }>(items: T[], more: T[]) {
    const known = new Set(items.map(({ id }) => id));
    return [...items, ...more.filter(({ id }) => !known.has(id))];
}

/** A page that is left stays as it was: whoever comes back to it sees what is true by then. */
export function onReturn(read: () => unknown) {
    let left = false;
    onDeactivated(() => (left = true));
    onActivated(() => left && read());
}

/** For what also changes elsewhere, as on the phone: coming back to the window counts too. */
export function onEveryReturn(read: () => unknown) {
    let shown = true;
    onActivated(() => (shown = true));
    onDeactivated(() => (shown = false));
    onReturn(read);
    const look = () => shown && read();
    addEventListener("focus", look);
    onScopeDispose(() => removeEventListener("focus", look));
}

/** For what people change elsewhere, as in the browser: whoever comes back from there sees it. */
export function useAnswerAfterReturn<T>(ask: () => Promise<T>) {
    const latest = useAnswer(ask);
    addEventListener("focus", latest.read);
    onScopeDispose(() => removeEventListener("focus", latest.read));
    return latest;
}
