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

/** What stands between the person and the game or the other person. */
export function sentenceOf({ type, rating, target }: ActivityItem) {
    if (Object.hasOwn(SENTENCES, type)) return SENTENCES[type];
    return rating ? "rated" : target ? "has to do with" : "has news about"; // a type newer than this program
}
