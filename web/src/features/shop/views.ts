import type { View } from "@/start/views";

export const views: View[] = [{ name: "shop", title: "Store", load: () => import("./ShopView.vue") }];
