// Looks at this PC and at the linked accounts, and lets the launchers appear one after the other.

import { computed, onScopeDispose, ref, shallowRef } from "vue";
import { invoke, type LauncherScan } from "@/bridge";
import { library, program, tellError } from "@/store";
import { launcherRow, summaryOf, type Accounts, type EpicGames } from "./survey";

const LEAST_LOOK = 650; // shorter than this, nobody believes that anything was looked at
const BETWEEN_ROWS = 140;

const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

export function useSurvey() {
    const scans = shallowRef<LauncherScan[]>([]);
    const accounts = shallowRef<Accounts>("loading");
    const state = ref<"looking" | "revealing" | "done">("looking");
    const revealed = ref(0);

    async function look() {
        state.value = "looking";
        accounts.value = "loading";
        revealed.value = 0;
        const asked = readAccounts();
        [scans.value] = await Promise.all([invoke("onboarding_scan").catch(unseen), pause(LEAST_LOOK)]);
        state.value = "revealing";
        while (revealed.value < scans.value.length) {
            revealed.value++;
            await pause(BETWEEN_ROWS);
        }
        await asked;
        state.value = "done";
    }

    async function readAccounts() {
        const answer = await invoke("account_libraries").catch(() => null);
        if (answer || accounts.value === "loading") accounts.value = answer ?? "unavailable";
    }
    // They are linked in the browser: whoever comes back from there sees it.
    addEventListener("focus", readAccounts);
    onScopeDispose(() => removeEventListener("focus", readAccounts));

    function unseen(): LauncherScan[] {
        tellError("Could not look at the launchers on this PC.");
        return [];
    }

    const epic = computed<EpicGames>(() => {
        if (!program.app?.canImportEpic) return "unavailable";
        return program.app.epic.importedAt ? library.local.filter(({ source }) => source === "EPIC") : "unread";
    });
    const rows = computed(() => scans.value.map((scan) => launcherRow(scan, accounts.value, epic.value)));

    void look();
    return {
        state,
        accounts,
        look,
        rows: computed(() => rows.value.slice(0, revealed.value)),
        summary: computed(() => summaryOf(rows.value)),
    };
}
