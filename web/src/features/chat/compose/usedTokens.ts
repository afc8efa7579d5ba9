// The emoji, emotes and servers' emoji that the person used last, and those they keep. All windows share both lists.

import { EMOJI_LISTS } from "@/store/conversations";

export type TokenList = keyof typeof EMOJI_LISTS;

export function tokensOf(list: TokenList): string[] {
    try {
        return JSON.parse(localStorage.getItem(EMOJI_LISTS[list])!).filter((token: unknown) => typeof token === "string");
    } catch {
        return [];
    }
}

export function noteUsed(token: string) {
    keep("recent", [token, ...tokensOf("recent").filter((other) => other !== token)].slice(0, 32));
}

export function toggleFavorite(token: string) {
    const before = tokensOf("favorites");
    keep("favorites", before.includes(token) ? before.filter((other) => other !== token) : [...before, token].slice(-60));
}

function keep(list: TokenList, tokens: string[]) {
    try {
        localStorage.setItem(EMOJI_LISTS[list], JSON.stringify(tokens));
    } catch {
        // The storage is full: the list stays as it was.
    }
}
