// The link host as the menu knows it, and what can be asked of it.

import { computed, onScopeDispose, reactive, ref, shallowRef } from "vue";
import { invoke, type LinkHostStatus, type ShareSource } from "@/bridge";
import { listenWhileShown } from "@/bridge/listening";
import { errorText, tellError, tellFailure } from "@/store";
import type { Asked } from "./wording";

export interface Device {
    id: string;
    name: string;
}

export function useLink() {
    const status = shallowRef<LinkHostStatus | null>(null);
    const devices = shallowRef<{ tvs: Device[]; phones: Device[] } | null>(null);
    const problem = ref<string | null>(null); // why the devices are not known
    const sources = shallowRef<ShareSource[] | null>(null);
    const asked = shallowRef<Asked | null>(null);
    const page = ref<"main" | "settings">("main");
    const downloaded = ref<number | null>(null); // per cent
    const installing = ref(false);
    const noneLinked = computed(() => !!devices.value && !devices.value.tvs.length && !devices.value.phones.length);

    function take(now: LinkHostStatus) {
        status.value = now;
        if (now.viewer) asked.value = null;
    }
    const readStatus = () => invoke("link_status").then(take, () => {});
    const readSources = async () => (sources.value = await invoke("link_sources").catch(() => sources.value ?? []));

    async function readDevices() {
        try {
            const [tvs, all] = await Promise.all([invoke("link_devices"), invoke("account_devices")]);
            devices.value = { tvs, phones: all.filter(({ platform }) => ["ANDROID", "IOS"].includes(platform.toUpperCase())) };
            problem.value = null;
        } catch (failure) {
            problem.value = errorText(failure);
        }
    }

    /** Tells whether it worked. */
    async function change(call: Promise<unknown>) {
        const done = await call.then(
            () => true,
            (failure) => (tellFailure(failure), false),
        );
        await readStatus();
        return done;
    }

    async function ask(call: Promise<unknown>, kind: Asked["kind"], name: string, seconds: number) {
        if ((await change(call)) && !status.value?.viewer) {
            const pending = (asked.value = { kind, name });
            setTimeout(() => asked.value === pending && (asked.value = null), seconds * 1000);
        }
    }

    let timer = 0;
    function opened() {
        page.value = "main";
        void Promise.all([readStatus(), readDevices(), readSources()]);
        timer = window.setInterval(() => {
            if (page.value !== "main") return;
            void (noneLinked.value || problem.value ? readDevices() : readSources());
            void readStatus();
        }, 2500);
    }
    const closed = () => clearInterval(timer);
    onScopeDispose(closed);

    void readStatus();
    listenWhileShown("link:state", take);
    listenWhileShown("link:problem", (sentence) => tellError(String(sentence)));
    listenWhileShown("clips:install", ({ done, total }) => {
        if (downloaded.value !== null) downloaded.value = Math.round((done / Math.max(1, total)) * 100);
    });

    return reactive({
        status,
        devices,
        problem,
        sources,
        asked,
        page,
        downloaded,
        installing,
        noneLinked,
        opened,
        closed,
        change,
        stop: () => ((asked.value = null), change(invoke("link_disconnect"))),
        showOnTv: ({ id, name }: Device) => ask(invoke("link_show_tv", { id }), "tv", name, 30),
        showOnPhone: () => ask(invoke("link_show_phone"), "phone", devices.value?.phones[0]?.name ?? "your phone", 90),
        async unlink({ id }: Device) {
            if ((await change(invoke("link_unlink", { id }))) && devices.value)
                devices.value = { ...devices.value, tvs: devices.value.tvs.filter((tv) => tv.id !== id) };
        },
        async downloadEncoder() {
            downloaded.value = 0;
            await change(invoke("link_install_encoder"));
            downloaded.value = null;
        },
        async installController() {
            installing.value = true;
            await change(invoke("link_install_controller"));
            installing.value = false;
        },
    });
}

export type Link = ReturnType<typeof useLink>;
