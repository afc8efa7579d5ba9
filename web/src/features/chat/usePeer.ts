// What a chat knows of the other person beside their messages: whether they are there, in a call, and whose keys hold.

import { computed, onScopeDispose, ref, shallowRef } from "vue";
import { invoke, type FriendMember, type PeerSafety } from "@/bridge";
import { listenWhileShown } from "@/bridge/listening";
import { onceBack } from "@/store/answer";
import { sessionAge, timeAgo } from "@/text/durations";
import { isOnline } from "@/text/presence";

export function useStatus(username: string) {
    const friend = shallowRef<FriendMember | null>(null);
    const inCall = ref(false);

    async function read() {
        const activity = await invoke("friends_activity").catch(() => null);
        if (activity) friend.value = activity.members.find((member) => member.username === username) ?? null;
    }

    const online = computed(() => !!friend.value && isOnline(friend.value));
    const line = computed(() => {
        if (!friend.value) return `@${username}`;
        const { game, since, lastOnline } = friend.value;
        if (game) return `Playing ${game.title}${since ? ` · ${sessionAge(since)}` : ""}`;
        return online.value ? "Online" : lastOnline ? `Last online ${timeAgo(lastOnline)}` : "Offline";
    });

    const timer = setInterval(() => document.hidden || read(), 60_000);
    onScopeDispose(() => clearInterval(timer));
    listenWhileShown("friends:changed", read);
    listenWhileShown("call:active", (call) => call.username === username && (inCall.value = call.active));
    void read();
    invoke("call_is_active", { username }).then(
        (active) => (inCall.value = active),
        () => {},
    );
    return { online, line, inCall };
}

/** `changed` is called when messages may open that were shut: this PC got its keys, or the other's were accepted. */
export function useKeys(username: string, changed: () => void) {
    const safety = shallowRef<PeerSafety | null>(null);

    function take(now: PeerSafety) {
        const before = safety.value;
        safety.value = now;
        if (before && now.state === "ok" && (before.state !== "ok" || before.safetyNumber !== now.safetyNumber)) changed();
    }

    let asked = 0;
    async function read() {
        const number = ++asked;
        const now = await invoke("e2e_peer", { username }).catch(() => null);
        if (now && number === asked) take(now); // Asked twice, the first answer may be the later one.
    }

    async function trust(verified: boolean, acceptNew: boolean) {
        const compared = safety.value?.newSafetyNumber;
        try {
            take(await invoke("e2e_peer_trust", { username, verified, acceptNew }));
            // Keys are accepted unverified: verifying them is a step of its own.
            if (verified && acceptNew && safety.value?.safetyNumber === compared)
                take(await invoke("e2e_peer_trust", { username, verified, acceptNew: false }));
        } catch (failure) {
            await read(); // They may be other keys by now.
            throw failure;
        }
    }

    listenWhileShown("e2e:changed", read);
    onceBack(() => safety.value?.state === "nokeys", read);
    void read();
    return { safety, read, trust };
}
