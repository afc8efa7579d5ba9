// The user's membership, as the service tells it.

import { ref, shallowRef } from "vue";
import { invoke, type PremiumOverview } from "@/bridge";
import { couldNotOpenService, errorText, tellError } from "@/store";

export function usePlans() {
    const overview = shallowRef<PremiumOverview | null>(null);
    const problem = ref<string | null>(null);

    async function read() {
        problem.value = null;
        try {
            overview.value = await invoke("premium_overview");
        } catch (failure) {
            problem.value = errorText(failure);
        }
    }
    void read();

    return { overview, problem, read };
}

export function openPremium(path = "/premium") {
    invoke("open_on_pexlo", { path }).catch(() => tellError(couldNotOpenService));
}

/** "Pexlo+ until 1 June 2027". */
export function planLine({ active, plan, plans, until }: PremiumOverview) {
    if (!active) return "You use Pexlo for free";
    const name = plans.find((one) => one.plan === plan)?.name ?? (plan === "MAX" ? "Pexlo MAX" : "Pexlo+");
    return until
        ? `${name} until ${new Date(until).toLocaleDateString(undefined, { day: "numeric", month: "long", year: "numeric" })}`
        : name;
}
