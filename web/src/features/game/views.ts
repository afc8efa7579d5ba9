import type { View } from "@/start/views";

export const views: View[] = [{ name: "game", title: "Game", load: () => import("./GameView.vue") }];
