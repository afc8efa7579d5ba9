import type { View } from "@/start/views";

export const views: View[] = [{ name: "friends", title: "Friends", load: () => import("./FriendsView.vue") }];
