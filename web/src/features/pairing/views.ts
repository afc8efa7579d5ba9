import type { View } from "@/start/views";

export const views: View[] = [{ name: "pairing", load: () => import("./PairingView.vue") }];
