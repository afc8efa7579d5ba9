// Friends, what they do, and the messages with them.

import { computed, reactive } from "vue";
import { invoke, type ActivityItem, type ChatSummary, type FriendsActivity } from "@/bridge";
import { errorText } from "@/text/errors";
import { withMore } from "./answer";
import { forgetConversations } from "./conversations";
import { forgetDrafts } from "./drafts";
import { tellFailure } from "./notices";

const nobody = (): FriendsActivity => ({ now: [], recent: [], members: [] });

export const friends = reactive({ ...nobody(), loaded: false, problem: null as string | null });

export const chats = reactive({ items: [] as ChatSummary[], loaded: false, problem: null as string | null });

/** Unread messages by user name; requests from strangers don't count. */
export const unread = computed(
    () =>
        new Map(chats.items.filter((chat) => chat.unread > 0 && !chat.request).map((chat) => [chat.with.username, chat.unread])),
);

export async function readFriends() {
    try {
        Object.assign(friends, await invoke("friends_activity"), { problem: null });
    } catch (failure) {
        friends.problem = errorText(failure);
    }
    friends.loaded = true;
}

export async function readChats() {
    try {
        chats.items = (await invoke("message_inbox")).items;
        chats.problem = null;
    } catch (failure) {
        chats.problem = errorText(failure);
    }
    chats.loaded = true;
}

/** Whether somebody who asked to write may. */
export async function answerRequest(username: string, accept: boolean) {
    if (!accept) {
        // Somebody who was accepted on the phone meanwhile would lose the conversation.
        chats.items = (await invoke("message_inbox")).items;
        if (!chats.items.some((chat) => chat.request && chat.with.username === username)) return;
    }
    await invoke("message_request", { username, accept });
    await readChats();
}

export type ActivityScope = "all" | "friends" | "mine";

const feed = () =>
    reactive({
        items: [] as ActivityItem[],
        scope: "all" as ActivityScope,
        page: 1,
        more: false,
        loading: false,
        loaded: false,
        problem: null as string | null,
    });

export const activity = feed();
/** Everybody's, whatever is chosen on the friends' page. */
export const bellActivity = feed();

/** Reads the first page of a scope, or the next page of the present one. */
export async function readActivity(scope: ActivityScope = activity.scope, next = false, of = activity) {
    const page = next ? of.page + 1 : 1;
    if (scope !== of.scope) Object.assign(of, { scope, items: [], loaded: false });
    of.loading = true;
    try {
        const answer = await invoke("activity_feed", { scope, page });
        if (scope !== of.scope) return; // the user has gone on to another scope
        of.items = next ? withMore(of.items, answer.items) : answer.items;
        Object.assign(of, { page: answer.page, more: answer.more, problem: null });
    } catch (failure) {
        of.problem = errorText(failure);
    }
    Object.assign(of, { loading: false, loaded: true });
}

/** The next account on this PC must see nothing of the last one. */
export function forgetPeople() {
    Object.assign(friends, nobody(), { loaded: false, problem: null });
    Object.assign(chats, { items: [], loaded: false, problem: null });
    for (const one of [activity, bellActivity])
        Object.assign(one, { items: [], page: 1, more: false, loaded: false, problem: null });
    forgetConversations();
    forgetDrafts();
}

/** Opens the conversation with a person. */
export async function openChat(username: string) {
    await invoke("chat_open", { username }).catch(tellFailure);
}
