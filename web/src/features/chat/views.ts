import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [
    { name: "chat", load: () => import("./ChatWindow.vue"), prefs: true, rest: true, typing: true },
];
