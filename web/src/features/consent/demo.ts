import type { DemoAnswers } from "@/bridge/demo";
import { cover } from "@/bridge/demo/world";

export const answers: DemoAnswers = {
    sdk_consent_ask: () => ({
        app: "oak-and-anvil",
        environment: "live",
        gameTitle: "Oak & Anvil",
        coverUrl: cover("oak-anvil"),
        modules: ["presence", "moments", "achievements"],
    }),
    sdk_consent_answer: () => null,
};
