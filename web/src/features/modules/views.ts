import type { View } from "@/start/views";

export const views: View[] = [
    { name: "modules", title: "Add-ons", load: () => import("./ModulesView.vue") },
    { name: "module:", title: "Back", load: () => import("./ModuleView.vue") },
];
