import type { View } from "@/start/views";

export const views: View[] = [{ name: "library", backLabel: "Library", load: () => import("./LibraryView.vue") }];
