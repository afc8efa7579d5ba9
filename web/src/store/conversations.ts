// The end of each conversation is kept on this PC, so that a chat stands at once and also without the service.

import type { Conversation } from "@/bridge";

const PREFIX = "pexlo.chat.";
const FORGOTTEN = "pexlo.chatsForgotten";
const MOST_ROWS = 60;
const MOST_CONVERSATIONS = 40;

/** The emoji lists lie among the conversations: people of these names are not kept. */
export const EMOJI_LISTS = { recent: `${PREFIX}recent`, favorites: `${PREFIX}favorites` };

const isConversation = (key: string) => key.startsWith(PREFIX) && !Object.values(EMOJI_LISTS).includes(key);

export function keptConversation(username: string): Conversation | null {
    const entry = entryOf(PREFIX + username);
    return Array.isArray(entry?.items) && entry.with ? entry : null;
}

/** Changes whenever the conversations are forgotten, in any window: what was read before is not kept after. */
export function keepingRound() {
    return localStorage.getItem(FORGOTTEN);
}

export function keepConversation(username: string, conversation: Conversation, round: string | null) {
    if (!isConversation(PREFIX + username) || round !== keepingRound()) return;
    const stored = conversation.items.filter(({ seq }) => seq > 0);
    const more = conversation.more || stored.length > MOST_ROWS;
    const entry = { ...conversation, at: Date.now(), more, items: stored.slice(-MOST_ROWS) };
    try {
        localStorage.setItem(PREFIX + username, JSON.stringify(entry));
    } catch {
        // The storage is full: the chat is read from the service next time.
    }
    const keys = Object.keys(localStorage).filter(isConversation);
    if (keys.length <= MOST_CONVERSATIONS) return;
    const newestFirst = keys.map((key) => ({ key, at: entryOf(key)?.at ?? 0 })).sort((a, b) => b.at - a.at);
    for (const { key } of newestFirst.slice(MOST_CONVERSATIONS)) localStorage.removeItem(key);
}

export function forgetConversations() {
    for (const key of Object.keys(localStorage)) if (key.startsWith(PREFIX)) localStorage.removeItem(key);
    localStorage.setItem(FORGOTTEN, String(Number(keepingRound()) + 1));
}

function entryOf(key: string): (Conversation & { at: number }) | null {
    try {
        return isConversation(key) ? JSON.parse(localStorage.getItem(key) ?? "null") : null;
    } catch {
        return null;
    }
}
