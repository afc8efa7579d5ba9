import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [{ name: "rate", load: () => import("./RateWindow.vue") }];
