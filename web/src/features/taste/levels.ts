// How well two tastes, or a taste and a game, go together, in words.

const MATCHES: Record<string, string> = {
    GREAT: "Made for the same games",
    GOOD: "A good match",
    FAIR: "Some things in common",
    LOW: "Different tastes",
};

export function matchWords(level: string | null) {
    return level && Object.hasOwn(MATCHES, level) ? MATCHES[level]! : "Compared";
}

/** "seeing what is behind the hill" at the start of a line. */
export const capital = (words: string) => words.charAt(0).toUpperCase() + words.slice(1);
