import { addressKey } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { games } from "@/bridge/demo/world";

export const answers: DemoAnswers = {
    /** "&accounts=": private (Steam hides the games), none (nothing is linked). */
    account_libraries() {
        const asked = addressKey("accounts");
        if (asked === "none") return { linked: [], owned: [], status: null };
        const steam = { provider: "STEAM", accountName: "robin_vale" };
        if (asked === "private") return { linked: [steam], owned: [], status: "PROFILE_PRIVATE" };
        const owned = games.filter(({ source }) => source === "STEAM").map(({ slug }) => slug);
        return { linked: [steam], owned: [{ source: "STEAM", games: owned.length, externalIds: owned }], status: null };
    },
};
