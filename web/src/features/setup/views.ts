import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [
    { name: "setup", load: () => import("./SetupWindow.vue") },
    { name: "uninstall", load: () => import("./UninstallWindow.vue") },
];
