import type { GameDetail, LibraryGame } from "@/bridge";
import { playtime } from "@/text/durations";

/** The played hours as they are known here, by the launcher and on all devices. */
export function playedRows(game: LibraryGame | null, { minutesHere, minutesOnPexlo, card }: GameDetail) {
    const onSteam = game?.steamMinutes != null;
    const played = onSteam ? Math.max(game.steamMinutes!, minutesHere) : minutesHere + (game?.earlierMinutes ?? 0);
    return [
        { label: onSteam ? "On Steam" : "Played", text: playtime(played) },
        ...(card ? [{ label: "All devices", text: playtime(minutesOnPexlo) }] : []),
        { label: "Counted by Pexlo", text: playtime(minutesHere) },
    ];
}

/** Hours as people type them: "2,5", or "1,234" as they are shown; none is 0, and what cannot be hours is null. */
export function readHours(text: string) {
    const trimmed = text
        .trim()
        .replace(/^([1-9]\d{0,2})[.,\s’](\d{3})$/, "$1$2")
        .replace(",", ".");
    const hours = trimmed === "" ? 0 : Number(trimmed);
    return Number.isFinite(hours) && hours >= 0 && hours <= 10_000 ? hours : null;
}
