import type { View } from "@/start/views";

export const views: View[] = [{ name: "shop", load: () => import("./ShopView.vue") }];
