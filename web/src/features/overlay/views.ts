import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [
    { name: "overlay", load: () => import("./OverlayWindow.vue"), prefs: true, typing: true, room: 66 },
    { name: "overlay-voice", load: () => import("./OverlayVoiceWindow.vue") },
];
