// The account as the service tells it. Its pages show one and the same record.

import { ref, shallowRef, watch } from "vue";
import { invoke, type Account } from "@/bridge";
import { errorText, profile, program } from "@/store";

export const account = shallowRef<Account | null>(null);
export const accountProblem = ref<string | null>(null);

// Another account on this PC must see nothing of the last one.
watch(
    () => profile.value?.username,
    () => (account.value = null),
);

export async function readAccount() {
    accountProblem.value = null;
    try {
        showAccount(await invoke("account_read"));
    } catch (failure) {
        accountProblem.value = errorText(failure);
    }
}

/** Takes what the service answered to a change; the rest of the window follows. */
export function showAccount(changed: Account) {
    account.value = changed;
    if (!profile.value || !program.app) return;
    const { displayName, avatarUrl } = changed;
    program.app.profile = { ...profile.value, displayName, avatarUrl };
}
