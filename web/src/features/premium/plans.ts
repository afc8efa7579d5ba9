// The user's membership, as the service tells it.

import { onScopeDispose } from "vue";
import { invoke, type PremiumOverview } from "@/bridge";
import { useAnswer } from "@/store";

export function usePlans() {
    const plans = useAnswer(() => invoke("premium_overview"));
    // Plans are bought in the browser: whoever comes back from there sees theirs.
    addEventListener("focus", plans.read);
    onScopeDispose(() => removeEventListener("focus", plans.read));
    return plans;
}

/** "Pexlo+ until 1 June 2027". */
export function planLine({ active, plan, plans, until }: PremiumOverview) {
    if (!active) return "You use Pexlo for free";
    const name = plans.find((one) => one.plan === plan)?.name ?? (plan === "MAX" ? "Pexlo MAX" : "Pexlo+");
    return until
        ? `${name} until ${new Date(until).toLocaleDateString(undefined, { day: "numeric", month: "long", year: "numeric" })}`
        : name;
}
