import type { ActivityItem } from "@/bridge";

const SENTENCES: Record<string, string> = {
    REVIEWED: "reviewed",
    RATED: "rated",
    STARTED: "started playing",
    COMPLETED: "completed",
    WANTS: "wants to play",
    DROPPED: "gave up on",
    FOLLOWED: "now follows",
};

/** Where "You" takes another verb. */
const YOUR_SENTENCES: Record<string, string> = { WANTS: "want to play", FOLLOWED: "now follow" };

/** What stands between the person, or "You", and the game or the other person. */
export function sentenceOf({ type, rating, target }: ActivityItem, afterYou = false) {
    if (afterYou && Object.hasOwn(YOUR_SENTENCES, type)) return YOUR_SENTENCES[type];
    if (Object.hasOwn(SENTENCES, type)) return SENTENCES[type];
    return rating ? "rated" : target ? "has to do with" : "has news about"; // a type newer than this program
}
