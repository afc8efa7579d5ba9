// The end of each conversation is kept on this PC, so that a chat stands at once and also without the service. It is
// sealed, for what is removed here stays in the engine's files: the key ends with the account's keys on this PC.

import { invoke, type Conversation } from "@/bridge";

const PREFIX = "pexlo.chat.";
const FORGOTTEN = "pexlo.chatsForgotten";
const MOST_ROWS = 60;
const MOST_CONVERSATIONS = 40;

/** The emoji lists lie among the conversations: people of these names are not kept. */
export const EMOJI_LISTS = { recent: `${PREFIX}recent`, favorites: `${PREFIX}favorites` };

const isConversation = (key: string) => key.startsWith(PREFIX) && !Object.values(EMOJI_LISTS).includes(key);

interface Kept extends Conversation {
    /** Up to this message nothing is missing. Earlier versions did not note it. */
    readTo?: number;
}

interface Entry {
    at: number;
    sealed: string;
}

export async function keptConversation(username: string): Promise<Kept | null> {
    const entry = entryOf(PREFIX + username);
    if (!entry) return null;
    const text = await invoke("e2e_open_kept", { sealed: entry.sealed }).catch(() => null);
    return text && JSON.parse(text);
}

/** Changes whenever the conversations are forgotten, in any window: what was read before is not kept after. */
export function keepingRound() {
    return localStorage.getItem(FORGOTTEN);
}

export async function keepConversation(username: string, conversation: Kept, round: string | null) {
    if (!isConversation(PREFIX + username) || round !== keepingRound()) return;
    const stored = conversation.items.filter(({ seq }) => seq > 0);
    const more = conversation.more || stored.length > MOST_ROWS;
    const text = JSON.stringify({ ...conversation, more, items: stored.slice(-MOST_ROWS) });
    const sealed = await invoke("e2e_seal_kept", { text }).catch(() => null);
    if (!sealed || round !== keepingRound()) return;
    try {
        localStorage.setItem(PREFIX + username, JSON.stringify({ at: Date.now(), sealed } satisfies Entry));
    } catch {
        // The storage is full: the chat is read from the service next time.
    }
    const keys = Object.keys(localStorage).filter(isConversation);
    if (keys.length <= MOST_CONVERSATIONS) return;
    const newestFirst = keys.map((key) => ({ key, at: entryOf(key)?.at ?? 0 })).sort((a, b) => b.at - a.at);
    for (const { key } of newestFirst.slice(MOST_CONVERSATIONS)) localStorage.removeItem(key);
}

/** Earlier versions kept them open for everybody to read. */
export async function sealOldConversations() {
    for (const key of Object.keys(localStorage).filter(isConversation)) {
        const entry = entryOf(key) as Partial<Conversation & Entry> | null;
        if (entry?.sealed) continue;
        localStorage.removeItem(key);
        if (entry?.with && entry.items) await keepConversation(key.slice(PREFIX.length), entry as Conversation, keepingRound());
    }
}

export function forgetConversations() {
    for (const key of Object.keys(localStorage)) if (key.startsWith(PREFIX)) localStorage.removeItem(key);
    localStorage.setItem(FORGOTTEN, String(Number(keepingRound()) + 1));
}

function entryOf(key: string): Entry | null {
    try {
        return isConversation(key) ? JSON.parse(localStorage.getItem(key) ?? "null") : null;
    } catch {
        return null;
    }
}
