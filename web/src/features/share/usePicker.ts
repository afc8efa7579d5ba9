import { computed, onScopeDispose, reactive, ref, shallowRef, watch } from "vue";
import { invoke, type ShareSource } from "@/bridge";
import { errorText } from "@/text/errors";
import { LINES, storedChoices, type ShareChoice } from "./choices";

const REFRESH = 5; // seconds
const BROWSERS = new Map(["Chrome", "Brave", "Edge", "Opera", "Vivaldi", "Chromium"].map((name) => [name.toLowerCase(), name]));
const nameOf = (browser: string) => BROWSERS.get(browser) ?? browser;

// For all pickers: whoever closes one meanwhile and opens another would else share what comes back unseen.
const restarting = ref<string | null>(null);

export function usePicker(allowsQhd: () => boolean, choose: (choice: ShareChoice) => void) {
    const choices = storedChoices();
    const sources = shallowRef<ShareSource[] | null>(null);
    const loadFailure = ref<string | null>(null);
    const tab = ref("window");
    const selectedId = ref<string | null>(null);
    const asking = ref(false); // whether the browsers may restart: they lose what is not saved, and their downloads
    const isBack = ref(false); // what was chosen, after a browser's restart
    const problem = ref<string | null>(null);
    const accelerationIsOff = reactive(new Set<string>());
    let loading = false;
    let closed = false;

    const selected = computed(() => sources.value?.find(({ id }) => id === selectedId.value) ?? null);
    const lines = computed({
        get: () => (choices.lines.value === "1440" && !allowsQhd() ? "1080" : choices.lines.value),
        set: (value) => (choices.lines.value = value),
    });
    // A screen shows the windows of all of them.
    const browsers = computed(() => {
        const shown = selected.value?.kind === "screen" ? sources.value! : [selected.value];
        return [...new Set(shown.flatMap((source) => source?.browser ?? []))].filter((one) => !accelerationIsOff.has(one));
    });
    const browserNames = computed(() => {
        const names = browsers.value.map(nameOf);
        return names.length > 1 ? `${names.slice(0, -1).join(", ")} and ${names.at(-1)}` : (names[0] ?? "");
    });

    watch([selectedId, choices.turnOffAcceleration, browserNames], () => (asking.value = isBack.value = false), {
        flush: "sync",
    });

    async function load() {
        if (loading) return;
        loading = true;
        try {
            const list = await invoke("share_sources");
            if (restarting.value) return; // the browser's window is away only for a moment
            if (!sources.value && !list.some(({ kind }) => kind === "window")) tab.value = "screen";
            sources.value = list;
            loadFailure.value = null;
            if (!selected.value) selectedId.value = null;
        } catch (failure) {
            if (!sources.value) loadFailure.value = errorText(failure);
        } finally {
            loading = false;
        }
    }

    function loadAgain() {
        loadFailure.value = null;
        return load();
    }

    function select(source: ShareSource) {
        if (!restarting.value) selectedId.value = source.id;
    }

    async function share() {
        const source = selected.value;
        if (!source || restarting.value) return;
        const restarts = choices.turnOffAcceleration.value === "1" && browsers.value.length > 0;
        if (restarts && !asking.value) return void (asking.value = true);
        asking.value = false;
        problem.value = null;
        let returned: string | null = null;
        try {
            if (restarts) returned = await restartBrowsers(source, browsers.value);
        } catch (failure) {
            problem.value = errorText(failure);
            // After a restart, another window may bear the id of a listed one.
            [selectedId.value, sources.value] = [null, null];
            void load();
            return;
        } finally {
            restarting.value = null;
        }
        if (returned) {
            // In place of a private window, what was closed before may have come: the person sees it first.
            [selectedId.value, sources.value, tab.value] = [returned, null, source.kind];
            await load();
            isBack.value = !!selected.value;
            return;
        }
        if (!closed) choose({ source, quality: LINES[lines.value] + choices.fps.value, sound: choices.sound.value === "1" });
    }

    // Gives what is to be seen again, if a browser had to restart: its window comes back as another one.
    async function restartBrowsers(source: ShareSource, all: string[]) {
        const isWindow = source.kind === "window";
        let changed: string | null = null;
        for (const [i, browser] of all.entries()) {
            if (closed) break;
            const position = all.length > 1 ? ` (${i + 1} of ${all.length})` : "";
            restarting.value = `Restarting ${nameOf(browser)}… its tabs come back in a moment.${position}`;
            const { id, restarted } = await invoke("share_browser", { browser, title: isWindow ? source.title : "" });
            accelerationIsOff.add(browser);
            if (restarted) changed = isWindow ? id : source.id;
        }
        return changed;
    }

    void load();
    let seconds = 0;
    const timer = setInterval(() => {
        // What came back draws itself only now, and a picker that was opened meanwhile has no list yet.
        const isDue = ++seconds % REFRESH === 0 || isBack.value || !sources.value;
        if (isDue && document.visibilityState === "visible" && !restarting.value) void load();
    }, 1000);
    onScopeDispose(() => {
        closed = true;
        clearInterval(timer);
    });

    return {
        ...choices,
        lines,
        sources,
        loadFailure,
        tab,
        selected,
        browserNames,
        asking,
        restarting,
        isBack,
        problem,
        loadAgain,
        select,
        share,
    };
}
