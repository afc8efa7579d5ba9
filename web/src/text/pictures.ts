import { ref } from "vue";
import type { FriendGame, GameCard, LibraryGame } from "@/bridge";
import { serviceOrigin } from "@/bridge/native";
import testGameCover from "./spacewar.svg";

const STEAM_PICTURES = "https://cdn.cloudflare.steamstatic.com";

// Steam lends this id to every game in development, so its own pictures say nothing.
const TEST_GAME = "480";

/** Grows when the service is back: pictures that could not be had are asked for again. */
export const pictureRound = ref(0);

/** A picture's or page's path from the service as an address. */
export function siteUrl(path: string | null | undefined) {
    const trimmed = path?.trim();
    if (!trimmed) return null;
    if (trimmed.startsWith("//")) return `https:${trimmed}`;
    return trimmed.startsWith("/") ? serviceOrigin + trimmed : trimmed;
}

type Game = Pick<LibraryGame, "source" | "externalId" | "artUrl" | "pexlo">;

export function isTestGame(game: Pick<LibraryGame, "source" | "externalId"> | null | undefined) {
    return game?.source === "STEAM" && game.externalId === TEST_GAME;
}

export function coverUrl(game: Game | null, card: GameCard | FriendGame | null = game?.pexlo ?? null) {
    if (isTestGame(game)) return testGameCover;
    return siteUrl(card?.coverUrl) ?? steamPicture(game, "library_600x900.jpg") ?? siteUrl(game?.artUrl);
}

export function headerUrl(game: Game | null) {
    return isTestGame(game) ? null : steamPicture(game, "header.jpg");
}

function steamPicture(game: Game | null, file: string) {
    return game?.source === "STEAM" && /^\d{1,10}$/.test(game.externalId)
        ? `${STEAM_PICTURES}/steam/apps/${game.externalId}/${file}`
        : null;
}

const SCORE_STOPS = [
    { score: 50, colour: [4, 43, 57] },
    { score: 70, colour: [43, 47, 55] },
    { score: 80, colour: [76, 39, 53] },
    { score: 90, colour: [124, 40, 51] },
    { score: 100, colour: [142, 47, 50] },
];

/** From red to green for a score of 0 to 10; everything up to 5 is as red. */
export function scoreColour(score: number | null | undefined) {
    if (score === null || score === undefined) return "var(--color-carbon-600)";
    const percent = Math.min(100, Math.max(50, score * 10));
    const next = SCORE_STOPS.findIndex((stop) => stop.score >= percent);
    const upper = SCORE_STOPS[next]!;
    const lower = upper.score === percent ? upper : SCORE_STOPS[next - 1]!;
    const share = upper === lower ? 0 : (percent - lower.score) / (upper.score - lower.score);
    const [hue, saturation, light] = lower.colour.map((from, i) => Math.round(from + (upper.colour[i]! - from) * share));
    return `hsl(${hue} ${saturation}% ${light}%)`;
}
