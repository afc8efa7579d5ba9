// A person's page as the service tells it, and following them.

import { computed, ref, shallowRef } from "vue";
import { invoke, type PersonPage } from "@/bridge";
import { errorText, friends, readFriends, tellFailure } from "@/store";

export function usePerson(username: string) {
    const page = shallowRef<PersonPage | null>(null);
    const problem = ref<string | null>(null);

    async function read() {
        problem.value = null;
        try {
            page.value = await invoke("person_page", { username });
        } catch (failure) {
            problem.value = /rejected:40[04]/.test(String(failure))
                ? "Nobody on Pexlo has this name any more."
                : errorText(failure);
        }
    }
    void read();

    const profile = computed(() => page.value?.profile ?? null);

    /** Shown at once, and taken back when the service refuses. */
    async function follow(on: boolean) {
        const before = page.value!;
        const followers = before.profile.followers + (on ? 1 : -1);
        page.value = { ...before, profile: { ...before.profile, youFollow: on, followers } };
        try {
            await invoke("person_follow", { username, on });
            void readFriends();
        } catch (failure) {
            page.value = before;
            tellFailure(failure, on ? "Could not follow them." : "Could not unfollow them.");
        }
    }

    return {
        page,
        profile,
        problem,
        read,
        follow,
        member: computed(() => friends.members.find((one) => one.username === username) ?? null),
        playing: computed(() => friends.now.find((one) => one.username === username) ?? null),
    };
}
