import type { View } from "@/start/views";

export const views: View[] = [{ name: "dna", backLabel: "Your DNA", load: () => import("./DnaView.vue") }];
