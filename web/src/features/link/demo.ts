import type { LinkHostStatus } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { demoState, emit } from "@/bridge/demo/world";
import { answers as share } from "../share/demo";

const tvs = ["Living room", "Bedroom"].map((name) => ({ id: name, name, platform: "TV" }));

const status: LinkHostStatus = {
    enabled: true,
    auto: true,
    quality: "auto",
    pointer: false,
    sound: true,
    pointerNow: null,
    controllerSupport: false,
    running: true,
    port: 47770,
    addresses: ["192.168.1.23"],
    encoderInstalled: true,
    installing: false,
    encoder: "Processor (x264)",
    source: { kind: "screen", n: 0 },
    viewer: null,
    streaming: false,
    virtualController: null,
    error: null,
};
const change = (changes: object) => (Object.assign(status, changes), null);

// For looking at the states that no button leads to.
Object.assign(globalThis, { pexloLinkState: (changes: object) => (change(changes), emit("link:state", { ...status })) });

export const answers: DemoAnswers = {
    link_status: () => status,
    link_devices: () => (demoState === "empty" ? [] : tvs),
    link_sources: () => share.share_sources!(undefined as never),
    link_set_enabled: ({ on }) => change({ enabled: on, auto: on, running: on }),
    link_set_prefs: change,
    link_set_source: (source) => change({ source }),
    // Nobody is in the living room to say yes.
    link_show_tv: ({ id }) => (id === "Bedroom" ? change({ viewer: tvs[1], streaming: true, virtualController: true }) : null),
    link_show_phone: () => null,
    link_install_encoder: () => new Promise(() => emit("clips:install", { done: 2, total: 5 })),
    link_disconnect: () => change({ viewer: null, streaming: false }),
    link_unlink: () => null,
};
