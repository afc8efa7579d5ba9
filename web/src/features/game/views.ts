import type { View } from "@/start/views";

export const views: View[] = [{ name: "game", load: () => import("./GameView.vue") }];
