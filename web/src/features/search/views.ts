import type { View } from "@/start/views";

export const views: View[] = [{ name: "find", title: "Search", load: () => import("./FindView.vue") }];
