// A person's page as the service tells it, and following them.

import { computed, ref } from "vue";
import { invoke, type PersonPage } from "@/bridge";
import { errorText, friends, readFriends, tellFailure, useAnswer } from "@/store";

export function usePerson(username: string) {
    const gone = ref(false);
    const {
        answer: page,
        problem,
        read,
    } = useAnswer(
        async () => filled(await invoke("person_page", { username }), username),
        (failure) => {
            gone.value = /rejected:40[04]/.test(String(failure));
            return errorText(failure);
        },
    );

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
        /** Nobody has this name, or nobody has it any more. */
        gone,
        profile,
        problem,
        read,
        follow,
        member: computed(() => friends.members.find((one) => one.username === username) ?? null),
        playing: computed(() => friends.now.find((one) => one.username === username) ?? null),
    };
}

// The service leaves out what there is none of.
function filled({ profile, overview, common, activity }: PersonPage, username: string): PersonPage {
    return {
        profile: {
            ...profile,
            username: profile.username ?? username,
            displayName: profile.displayName ?? username,
            followers: profile.followers ?? 0,
            following: profile.following ?? 0,
        },
        overview: overview && {
            games: overview.games ?? 0,
            minutes: overview.minutes ?? 0,
            ratings: overview.ratings ?? 0,
            favourites: overview.favourites ?? [],
        },
        common: { items: common?.items ?? [] },
        activity: { items: activity?.items ?? [] },
    };
}
