import type { View } from "@/start/views";

export const views: View[] = [{ name: "premium", title: "Premium", load: () => import("./PremiumView.vue") }];
