import { computed, reactive, ref } from "vue";
import { invoke, type SetupInfo } from "@/bridge";
import { nextShown } from "./pace";
import { useWork } from "./work";

export function useSetup() {
    const work = useWork();
    const info = ref<SetupInfo>();
    const updating = computed(() => info.value?.mode === "update");
    const choices = reactive({ folder: "", desktopShortcut: true, startWithWindows: true, openWhenDone: true });
    const shown = ref(0);
    const opening = ref(false);
    let finishing = 0;

    invoke("setup_info").then((answer) => {
        info.value = answer;
        choices.folder = answer.existingDir ?? answer.defaultDir;
        if (updating.value) void begin();
    }, work.fail);

    function install() {
        const { folder, desktopShortcut, startWithWindows } = choices;
        return work.run(() =>
            invoke("setup_install", { options: { dir: folder || undefined, desktopShortcut, startWithWindows } }),
        );
    }

    async function begin() {
        if (updating.value) return update();
        if ((await install()) && choices.openWhenDone) openAfter(1400);
    }

    async function update() {
        const begun = performance.now();
        let last = begun;
        shown.value = 0;
        opening.value = false;
        const ticks = setInterval(() => {
            const now = performance.now();
            const [elapsed, done] = [now - begun, work.step.value === "done"];
            shown.value = nextShown(shown.value, elapsed, now - last, done ? null : work.progress.value.percent);
            last = now;
            if (!done || shown.value < 99.4 || elapsed < 5600) return;
            clearInterval(ticks);
            shown.value = 100;
            opening.value = true;
            openAfter(Math.max(500, 6500 - elapsed));
        }, 33);
        if (!(await install())) clearInterval(ticks);
    }

    function openAfter(time: number) {
        finishing = window.setTimeout(() => finish(true), time);
    }

    function finish(launch: boolean) {
        clearTimeout(finishing);
        invoke("setup_finish", { launch }).catch(work.fail);
    }

    async function pickFolder() {
        choices.folder = (await invoke("setup_pick_folder").catch(() => null)) ?? choices.folder;
    }

    return { ...work, info, updating, choices, shown, opening, begin, finish, pickFolder };
}
