import type { WindowView } from "@/start/views";

export const windows: WindowView[] = [{ name: "sdk-consent", load: () => import("./ConsentWindow.vue") }];
