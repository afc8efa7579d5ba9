// Unicode's emoji with their short names, in its order: version 14, which the systems' fonts draw, without flags.

import type { Choice } from "./choices";
import table from "./emoji.txt?raw";

const SIGNS = ["😀", "🧑", "🐶", "🍔", "🌍", "⚽", "💡", "🔣"];

const ALIASES: Record<string, string> = {
    "😂": "lol",
    "🤣": "lmao",
    "🤝": "gg",
    "😎": "ez cool",
    "💀": "rip skull",
    "😮": "pog poggers wow",
    "🔥": "fire lit hype",
    "❤️": "love",
    "😢": "sad",
    "😭": "cry",
    "😠": "angry",
    "😡": "rage",
    "👍": "yes yep",
    "👎": "nope no",
    "👌": "ok",
    "🍀": "gl",
    "🎮": "hf gamer",
    "👏": "clap",
    "🥳": "party",
    "🤔": "think",
    "🤨": "wtf sus",
    "😱": "omg",
    "🏆": "win",
    "🥇": "gold",
    "😬": "cringe",
    "😑": "bruh",
    "🤦": "facepalm",
    "🤷": "shrug",
    "🙏": "pray thanks",
    "🎁": "gift",
    "🤡": "clown",
    "🧠": "brain",
    "👀": "eyes",
    "😰": "monka",
    "🤓": "nerd",
};

const wordsOf = (text: string) => text.toLowerCase().match(/[a-z0-9]+/g) ?? [];

/** The table has a paragraph for each group: its name, then a line for each emoji. */
export const EMOJI_GROUPS = table
    .trim()
    .split("\n\n")
    .map((paragraph, i) => {
        const [title, ...lines] = paragraph.split("\n");
        const choices = lines.map((line): Choice => ({ token: line.split(" ", 1)[0]!, name: line.slice(line.indexOf(" ") + 1) }));
        return { title: title!, sign: SIGNS[i]!, choices };
    });

export const ALL_EMOJI = EMOJI_GROUPS.flatMap(({ choices }) => choices);

export function searchEmoji(query: string) {
    const wanted = wordsOf(query);
    if (!wanted.length) return [];
    const found = ALL_EMOJI.filter(({ token, name }) => {
        const words = wordsOf(`${name} ${ALIASES[token] ?? ""}`);
        return wanted.every((start) => words.some((word) => word.startsWith(start)));
    });
    const leads = ({ name }: Choice) => name.toLowerCase().startsWith(wanted[0]!);
    return [...found.filter(leads), ...found.filter((choice) => !leads(choice))];
}
