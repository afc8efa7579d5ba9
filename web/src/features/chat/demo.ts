// Conversations of the demonstration: Mika's shows everything that a message can be.

import { serviceOrigin, type ChatFile, type ChatMessage, type PeerSafety } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";
import { heroOf } from "@/bridge/demo/art";
import { GAMES } from "@/bridge/demo/games";
import { STRANGER } from "@/bridge/demo/people";
import { ago, cardOf, demoState, games, people } from "@/bridge/demo/world";

const file = (name: string, type: string, size: number, expired = false): ChatFile => ({
    id: name,
    name,
    type,
    size,
    image: type.startsWith("image/"),
    expired,
});

const SOME_ID = "0a9f3c52-7d1e-4b6a-9c0d-5e8f7a6b4c3d";

const TALK: [minutes: number, Partial<ChatMessage>][] = [
    [3000, { body: "are you around this week?", plain: true }],
    [1510, { kind: "CALL", body: "ended:3725", mine: true }],
    [1500, { locked: "unreadable" }],
    [95, { kind: "GAME", body: "this one, trust me", game: games[3] ? cardOf(games[3]) : null }],
    [80, { body: "Looks great. Is it long?", mine: true }],
    [79, { body: "I only have the weekend", mine: true }],
    [
        62,
        {
            body: "notes from my run",
            files: [file("route.txt", "text/plain", 1800), file("saves.zip", "application/zip", 4e6, true)],
        },
    ],
    [55, { body: `${serviceOrigin}/server/moss-club` }],
    [54, { body: `come in pexlo://channel/${SOME_ID}/${SOME_ID}`, mine: true }],
    [40, { body: "🔥🔥", mine: true }],
    [12, { files: [file("fox.png", "image/png", 240_000)] }],
    [11, { body: "about twenty hours, see https://example.com/thornwake-guide.", replyTo: "mika-5" }],
    [3, { body: "the fox lied AGAIN" }],
];

const conversations = new Map<string, ChatMessage[]>();

function add(username: string, fields: Partial<ChatMessage>, minutes = 0) {
    const all = messagesWith(username);
    const seq = all.length + 1;
    const blank = { mine: false, kind: "TEXT", body: "", files: [], game: null, locked: null, plain: false };
    all.push({ id: `${username}-${seq}`, seq, with: username, at: ago(minutes), ...blank, ...fields });
    return all.at(-1)!;
}

function messagesWith(username: string) {
    if (conversations.has(username)) return conversations.get(username)!;
    conversations.set(username, []);
    const says = personOf(username).says;
    if (demoState === "huge") {
        for (let i = 2000; i > 0; i--) add(username, { body: `Message ${i}`, mine: i % 5 < 2 }, i * 4);
        add(username, { body: "W".repeat(1000), files: [file(`<b>${"long name ".repeat(20)}.pdf`, "application/pdf", 9e7)] });
    } else if (username === "mika" && says) for (const [minutes, fields] of TALK) add(username, fields, minutes);
    else if (says) add(username, { body: says }, 30);
    return conversations.get(username)!;
}

function personOf(username: string) {
    const known = [...people, STRANGER].find((one) => one.username === username);
    return known ?? { username, displayName: username, avatarUrl: null, says: undefined };
}

const NUMBER = "048213 99107 35520 71864 20093 58241 66170 43985 12706 87352 90418 2563".replaceAll(" ", "");
const trusted = new Map<string, boolean>();

function safetyOf(username: string): PeerSafety {
    const number = username === "theo" ? [...NUMBER].reverse().join("") : NUMBER;
    if (username === "theo" && !trusted.has(username))
        return { state: "changed", verified: false, safetyNumber: NUMBER, newSafetyNumber: number };
    return { state: "ok", verified: trusted.get(username) ?? false, safetyNumber: number, newSafetyNumber: "" };
}

/** A picture as people send them, made of pixels. */
async function photograph(drawing: string) {
    const picture = Object.assign(new Image(), { src: drawing });
    await picture.decode();
    const canvas = document.createElement("canvas");
    [canvas.width, canvas.height] = [picture.naturalWidth, picture.naturalHeight];
    canvas.getContext("2d")!.drawImage(picture, 0, 0);
    return canvas.toDataURL("image/jpeg");
}

export const answers: DemoAnswers = {
    messages_with({ username, before }) {
        const { displayName, avatarUrl } = personOf(username);
        const items = messagesWith(username).filter(({ seq }) => seq < (before ?? Infinity));
        const canMessage = username !== STRANGER.username;
        return { with: { username, displayName, avatarUrl }, items: items.slice(-50), more: items.length > 50, canMessage };
    },
    message_send({ to, body, files, game, replyTo }) {
        const card = games.find(({ slug }) => slug === game);
        const attached = (files ?? []).map((name) => file(name, "text/plain", 1800));
        const sent = add(to, {
            mine: true,
            body,
            files: attached,
            replyTo: replyTo ?? undefined,
            ...(card && { kind: "GAME", game: cardOf(card) }),
        });
        setTimeout(() => emit("messages:typing", [to]), 600);
        return sent;
    },
    message_read: () => null,
    message_typing: () => null,
    chat_embedded: () => null,
    community_open: () => null,
    chat_open_link: () => null,
    chat_open_game: () => null,
    chat_open_person: () => null,
    chat_pick_files: () => [{ token: "notes.txt", name: "notes.txt", size: 1800 }],
    chat_upload: ({ token }) => file(token, "text/plain", 1800),
    chat_file_preview: () => photograph(heroOf(GAMES[0]!)),
    chat_file_text: () => "Left at the old oak.\nNever follow the fox.",
    chat_file_save: ({ name }) => name,
    gif_search: () => ({ available: false, items: [] }),
    link_preview: ({ url }) => ({
        url,
        siteName: null,
        title: "Thornwake: the whole forest, without spoilers",
        description: "Every path and every lie of the fox.",
        image: null,
        color: "#d98a3a",
    }),
    e2e_peer: ({ username }) => safetyOf(username),
    e2e_peer_trust({ username, verified, acceptNew }) {
        trusted.set(username, verified && !acceptNew);
        return safetyOf(username);
    },
};
