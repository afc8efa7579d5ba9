import type { View } from "@/start/views";

export const views: View[] = [{ name: "pairing", title: "Link this PC", load: () => import("./PairingView.vue") }];
