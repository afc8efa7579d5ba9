import type { View } from "@/start/views";

export const views: View[] = [{ name: "library", title: "Library", load: () => import("./LibraryView.vue") }];
