import type { View } from "@/start/views";

export const views: View[] = [{ name: "friends", backLabel: "Friends", load: () => import("./FriendsView.vue") }];
