import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [{ name: "vault-fill", load: () => import("./FillWindow.vue"), prefs: true }];
