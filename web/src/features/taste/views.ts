import type { View } from "@/start/views";

export const views: View[] = [{ name: "dna", title: "Your DNA", load: () => import("./DnaView.vue") }];
