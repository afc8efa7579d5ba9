import type { DemoAnswers } from "@/bridge/demo";
import { demoState } from "@/bridge/demo/world";

export const answers: DemoAnswers = {
    premium_overview: () => ({
        active: demoState === "full",
        plan: demoState === "full" ? "PLUS" : "FREE",
        until: demoState === "full" ? "2027-06-01T00:00:00Z" : null,
        source: null,
        plans: [
            {
                plan: "PLUS",
                name: "Pexlo+",
                price: "€2.99 a month",
                points: ["Files up to 70 MB", "Your own colours for your page", "A mark beside your name"],
            },
            {
                plan: "MAX",
                name: "Pexlo MAX",
                price: "€5.99 a month",
                points: [
                    "Everything in Pexlo+",
                    "Files up to 100 MB",
                    "Longer clips",
                    "Sparks that unlock perks for your servers",
                ],
            },
        ],
    }),
};
