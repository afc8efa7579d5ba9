import type { View } from "@/start/views";

export const views: View[] = [{ name: "onboarding", title: "First steps", load: () => import("./OnboardingView.vue") }];
