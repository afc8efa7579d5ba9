import type { View } from "@/start/views";

export const views: View[] = [{ name: "settings", backLabel: "Settings", load: () => import("./SettingsView.vue") }];
