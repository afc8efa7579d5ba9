// What can be put into a message by its name: emotes and servers' emoji.

import { EMOTES, serverEmojiPicture } from "../content/emotes";
import { serverEmojiToken, type EmojiServer } from "../content/serverEmoji";

export interface Choice {
    /** As it stands in a message. */
    token: string;
    name: string;
    /** None for an emoji, which is its own. */
    picture?: string;
}

export const emoteChoices: Choice[] = EMOTES.map(({ name, picture }) => ({ token: `:${name}:`, name, picture }));

export function serverChoices({ items }: EmojiServer): Choice[] {
    return items.map((item) => ({ token: serverEmojiToken(item), name: item.name, picture: serverEmojiPicture(item.code) }));
}

/** Those whose name begins with the text, then those that have it somewhere else. */
export function named(choices: Choice[], text: string) {
    const at = ({ name }: Choice) => name.toLowerCase().indexOf(text.toLowerCase());
    return [...choices.filter((choice) => at(choice) === 0), ...choices.filter((choice) => at(choice) > 0)];
}

/** The name that is being typed, when the text before the caret ends with one. */
export function typedName(beforeCaret: string) {
    return /:(\w{2,32})$/.exec(beforeCaret)?.[1] ?? null;
}

export function suggestionsFor(name: string, servers: EmojiServer[]) {
    return named([...servers.flatMap(serverChoices), ...emoteChoices], name).slice(0, 8);
}
