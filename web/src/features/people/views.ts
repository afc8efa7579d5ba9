import type { View } from "@/start/views";

export const views: View[] = [{ name: "person:", title: "Back to the person", load: () => import("./PersonView.vue") }];
