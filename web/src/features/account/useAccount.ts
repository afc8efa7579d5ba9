// The account as the service tells it. Its pages show one and the same record.

import { computed, reactive, ref, shallowRef, watch } from "vue";
import { invoke, type Account } from "@/bridge";
import { errorText, profile, program } from "@/store";
import { keepDraft, keptDraft } from "@/store/drafts";

export const account = shallowRef<Account | null>(null);
export const accountProblem = ref<string | null>(null);

const profileOf = (account: Account | null) => ({
    displayName: account?.displayName ?? "",
    bio: account?.bio ?? "",
    location: account?.location ?? "",
    pronouns: account?.pronouns ?? "",
});
type Profile = ReturnType<typeof profileOf>;
const fields = Object.keys(profileOf(null)) as (keyof Profile)[];

export const saved = computed(() => profileOf(account.value));

/** The profile as it is being typed. It waits until it is saved, whatever else is looked at meanwhile. */
export const about = reactive(profileOf(null));

/** What was typed since `before` stays. */
export function takeSaved(before: Profile) {
    for (const field of fields) if (about[field] === before[field]) about[field] = saved.value[field];
}

// Also when the account is read again or its picture changes.
watch(account, (now, before) => takeSaved(now && before ? profileOf(before) : { ...about }), { flush: "sync" });

const DRAFT = "profile";
const typed = computed(() => {
    const changed = fields.filter((field) => about[field] !== saved.value[field]);
    return changed.length ? JSON.stringify(Object.fromEntries(changed.map((field) => [field, about[field]]))) : "";
});
watch(typed, (text) => keepDraft(DRAFT, text));

// Another account on this PC must see nothing of the last one.
watch(
    () => profile.value?.username,
    () => (account.value = null),
);

export async function readAccount() {
    accountProblem.value = null;
    try {
        const answer = await invoke("account_read");
        const draft = account.value ? "" : await keptDraft(DRAFT);
        showAccount(answer);
        if (draft) Object.assign(about, JSON.parse(draft));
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
