import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [
    { name: "call", load: () => import("./CallWindow.vue"), prefs: true, rest: true, room: 25 },
];
