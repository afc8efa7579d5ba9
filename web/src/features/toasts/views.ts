import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [
    { name: "toast", load: () => import("./FriendToast.vue") },
    { name: "message-toast", load: () => import("./MessageToast.vue") },
    { name: "clip-toast", load: () => import("./ClipToast.vue") },
    { name: "call-toast", load: () => import("./CallToast.vue") },
    { name: "link-toast", load: () => import("./LinkToast.vue") },
    { name: "tray-toast", load: () => import("./TrayToast.vue") },
];
