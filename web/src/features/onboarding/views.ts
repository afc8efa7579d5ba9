import type { View } from "@/start/views";

export const views: View[] = [{ name: "onboarding", load: () => import("./OnboardingView.vue") }];
