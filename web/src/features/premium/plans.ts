// The user's membership, as the service tells it.

import { invoke, type PremiumOverview } from "@/bridge";
import { useAnswerAfterReturn } from "@/store";

export const usePlans = () => useAnswerAfterReturn(() => invoke("premium_overview"));

/** "Pexlo+ until 1 June 2027". */
export function planLine({ active, plan, plans, until }: PremiumOverview) {
    if (!active) return "You use Pexlo for free";
    const name = plans.find((one) => one.plan === plan)?.name ?? (plan === "MAX" ? "Pexlo MAX" : "Pexlo+");
    return until
        ? `${name} until ${new Date(until).toLocaleDateString(undefined, { day: "numeric", month: "long", year: "numeric" })}`
        : name;
}
