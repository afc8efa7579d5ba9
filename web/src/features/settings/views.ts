import type { View } from "@/start/views";

export const views: View[] = [{ name: "settings", title: "Settings", load: () => import("./SettingsView.vue") }];
