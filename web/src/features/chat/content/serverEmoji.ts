// The emoji of the servers that the person is in. They can be used in any chat.

import { shallowRef, watch } from "vue";
import { profile } from "@/store";
import { askCommunities } from "./communities";

export interface EmojiServer {
    id: string;
    name: string;
    icon?: string | null;
    iconUrl?: string | null;
    color?: string | null;
    items: { id: string; name: string; code: string; animated: boolean }[];
}

export const emojiServers = shallowRef<EmojiServer[]>([]);

let loading: Promise<void> | null = null;
let given = false;

// Another account on this PC must see nothing of the last one.
watch(
    () => profile.value?.username,
    () => ([emojiServers.value, loading, given] = [[], null, false]),
);

export function loadServerEmojis() {
    if (given) return Promise.resolve();
    return (loading ??= read().catch(() => void (loading = null)));
}

/** The communities' add-on knows them better: from then on it keeps them up to date. */
export function setServerEmojis(servers: EmojiServer[]) {
    given = true;
    emojiServers.value = servers.filter(({ items }) => items.length);
}

async function read() {
    const [servers, emojis] = await Promise.all([
        askCommunities<Omit<EmojiServer, "items">[]>("GET", "servers"),
        askCommunities<(EmojiServer["items"][number] & { serverId: string })[]>("GET", "emojis"),
    ]);
    if (given) return;
    emojiServers.value = servers
        .map((server) => ({ ...server, items: emojis.filter(({ serverId }) => serverId === server.id) }))
        .filter(({ items }) => items.length);
}

export const serverEmojiToken = ({ name, code }: { name: string; code: string }) => `:${name}~${code}:`;
