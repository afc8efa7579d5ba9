import type { View } from "@/start/views";

export const views: View[] = [{ name: "person:", load: () => import("./PersonView.vue") }];
