// A message is plain text. What is more than text in it is agreed between the pages that write and read it.

import { serviceDomain } from "@/bridge";
import { gifOf } from "@/text/messages";
import { emoteNamed, serverEmojiPicture } from "./emotes";

export type Segment =
    | { kind: "text" | "link"; text: string }
    /** `text` is the token, which stands in the picture's place when that cannot be had. */
    | { kind: "picture"; text: string; picture: string; title: string };

const UUID = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";
// Of scripts that put no space behind an address. Their own addresses hold them too: "…/wiki/你好，世界".
const SIGNS = "【】《》（），。、！？：；،؛؟۔।॥";
// Up to the "](" in [address](address). Phones make “…” and … of what is typed.
const ADDRESS = new RegExp(`https?://(?:(?!\\]\\(|(?<=[!-~])[${SIGNS}])[^\\s<>"“”„«»「」『』])+`, "gi");
const SIGNS_AFTER = ".,;:!?'‘’‹›…" + SIGNS;
const CHANNEL = new RegExp(`pexlo://channel/(${UUID})/(${UUID})`, "i");
const INVITATION = new RegExp(
    `https?://(?:www\\.)?${serviceDomain.replace(/\W/g, "\\$&")}/server/([a-z0-9][\\w-]{2,31})(?![\\w-])`,
    "i",
);

export function segmentsOf(text: string, withLinks = true) {
    const segments: Segment[] = [];
    const tokens = /:(\w{2,32})(?:~([0-9a-f]{8}))?:/g;
    let from = 0;
    const addText = (until: number) => {
        const part = text.slice(from, until);
        if (part) segments.push(...(withLinks ? splitAtLinks(part) : [{ kind: "text" as const, text: part }]));
    };
    for (let match = tokens.exec(text); match; match = tokens.exec(text)) {
        const [token, name, code] = match;
        const emote = emoteNamed(name!);
        if (!code && !emote) {
            tokens.lastIndex--; // its last colon may begin a token
            continue;
        }
        addText(match.index);
        segments.push(
            code
                ? { kind: "picture", text: token, picture: serverEmojiPicture(code), title: `:${name}:` }
                : { kind: "picture", text: token, picture: emote!.picture, title: `${token} · ${emote!.provider}` },
        );
        from = tokens.lastIndex;
    }
    addText(text.length);
    return segments;
}

const linksIn = (text: string) =>
    [...text.matchAll(ADDRESS)]
        .map(({ 0: address, index }) => ({ link: withoutSignsAfter(address), index: index! }))
        .filter(({ link }) => /:\/\/./.test(link));

/** A bracket that was opened inside an address belongs to it: "…/Hades_(video_game)". */
function withoutSignsAfter(address: string) {
    const surplus = (close: string, open: string) => address.split(close).length - address.split(open).length;
    const foreign: Record<string, number> = { ")": surplus(")", "("), "]": surplus("]", "[") };
    for (let end = address.length; ; end--) {
        const last = address[end - 1]!;
        if (foreign[last]! > 0) foreign[last]!--;
        else if (!SIGNS_AFTER.includes(last)) return address.slice(0, end);
    }
}

function splitAtLinks(text: string) {
    const segments: Segment[] = [];
    let from = 0;
    for (const { link, index } of linksIn(text)) {
        segments.push({ kind: "text", text: text.slice(from, index) }, { kind: "link", text: link });
        from = index + link.length;
    }
    return [...segments, { kind: "text" as const, text: text.slice(from) }].filter((segment) => segment.text);
}

// Digits, "#" and "*" are parts of emoji too, but only under a key cap.
const ONLY_EMOJI =
    /^(?:\s|\p{Extended_Pictographic}|[\d#*]\uFE0F?\u20E3|(?![\d#*\p{Extended_Pictographic}])\p{Emoji_Component})*$/u;

/** A few emoji and nothing else are drawn large. */
export function isJumbo(segments: Segment[]) {
    let pictures = 0;
    for (const { kind, text } of segments) {
        if (kind === "picture") pictures++;
        else if (ONLY_EMOJI.test(text)) pictures += text.match(/\p{Extended_Pictographic}/gu)?.length ?? 0;
        else return false;
    }
    return pictures >= 1 && pictures <= 6;
}

/** `alone`: the address is all that the message says. */
export function invitationIn(body: string) {
    const found = INVITATION.exec(body);
    return found && { code: found[1]!, alone: found[0] === body.trim() };
}

export function channelIn(body: string) {
    const found = CHANNEL.exec(body);
    return found && { server: found[1]!.toLowerCase(), channel: found[2]!.toLowerCase(), alone: found[0] === body.trim() };
}

/** The address whose page is shown under the message. */
export function previewUrl(body: string) {
    if (gifOf(body) || invitationIn(body) || channelIn(body)) return null;
    const link = linksIn(body)[0]?.link;
    return link && link.length <= 2000 ? link : null;
}

export const gifAddress = (id: string) => `https://media.giphy.com/media/${id}/giphy.gif`;
export const gifPicture = (id: string) => `https://media.giphy.com/media/${id}/200w.webp`;
