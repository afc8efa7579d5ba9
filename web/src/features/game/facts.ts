import type { GameDetail } from "@/bridge";

/** What the facts table says, in its order; only what is known. */
export function factRows({ card, facts }: Pick<GameDetail, "card" | "facts">) {
    const many = (one: string, list: string[] = []) => [list.length > 1 ? `${one}s` : one, list.join(", ")];
    const rows = [
        ["Released", facts?.releaseDate ? fullDate(facts.releaseDate) : card?.releaseYear],
        many("Developer", facts?.developers),
        many("Publisher", facts?.publishers),
        ["Platforms", facts?.platforms.join(", ")],
        ["Series", facts?.franchise],
        ["Age rating", facts?.ageRating],
        ["Reviews", facts?.reviewCount ? facts.reviewCount.toLocaleString() : null],
    ];
    return rows.filter((row): row is [string, string] => Boolean(row[1])).map(([label, text]) => ({ label, text: String(text) }));
}

export function byline({ card, facts }: Pick<GameDetail, "card" | "facts">) {
    return [card?.releaseYear, facts?.developers.slice(0, 2).join(", ")].filter(Boolean).join(" · ");
}

// Without a time of day the date is the same everywhere.
function fullDate(date: string) {
    return new Date(date).toLocaleDateString("en-GB", { day: "numeric", month: "long", year: "numeric", timeZone: "UTC" });
}
