import type { View } from "@/start/views";

export const views: View[] = [{ name: "find", backLabel: "Search", load: () => import("./FindView.vue") }];
