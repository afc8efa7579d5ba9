import type { View } from "@/start/views";

export const views: View[] = [
    { name: "modules", backLabel: "Add-ons", load: () => import("./ModulesView.vue") },
    { name: "module:", load: () => import("./ModuleView.vue") },
];
