// A message in a few words: in the inbox, above a reply.

import type { ChatMessage } from "@/bridge";

const GIF = /^https:\/\/(?:media\d?|i)\.giphy\.com\/media\/([a-z0-9]{1,64})\/giphy\.gif$/i;

/** The GIF that a message is, when its address is all that it says. */
export function gifOf(body: string) {
    return GIF.exec(body.trim())?.[1] ?? null;
}

export function summaryOf({ locked, kind, game, body, files }: ChatMessage) {
    if (locked) return "Sealed message";
    if (kind === "GAME") return game?.title ?? "A game";
    if (kind === "CALL") return "Call";
    if (gifOf(body)) return "GIF";
    const characters = [...body];
    if (body) return characters.length > 90 ? `${characters.slice(0, 88).join("")}…` : body;
    if (files.length > 1) return `${files.length} files`;
    return files[0]?.image ? "Picture" : (files[0]?.name ?? "");
}
