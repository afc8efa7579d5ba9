import type { View } from "@/start/views";

export const views: View[] = [{ name: "premium", load: () => import("./PremiumView.vue") }];
