import { onScopeDispose, ref, shallowRef, watch, type Ref } from "vue";
import { errorText } from "@/text/errors";

/** Asks `pause` milliseconds after the query has stopped changing, or at once by `search`. Only the last answer counts. */
export function useSearch<T>(query: Ref<string>, pause: number, ask: (query: string) => Promise<T[]>) {
    const found = shallowRef<T[]>([]);
    const searching = ref(false);
    const problem = ref<string | null>(null);
    let asked = 0;
    let waiting = 0;

    async function search() {
        clearTimeout(waiting);
        const number = ++asked;
        searching.value = true;
        const [items, failure] = await ask(query.value.trim()).then(
            (items) => [items, null] as const,
            (failure) => [[] as T[], errorText(failure)] as const,
        );
        if (number !== asked) return;
        [found.value, problem.value, searching.value] = [items, failure, false];
    }

    watch(query, () => {
        clearTimeout(waiting);
        asked++;
        searching.value = true;
        waiting = window.setTimeout(search, pause);
    });
    onScopeDispose(() => clearTimeout(waiting));
    return { found, searching, problem, search };
}
