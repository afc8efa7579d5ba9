import { addressKey, type DnaGame, type DnaPick, type DnaTrait } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { cover, demoState, games, people } from "@/bridge/demo/world";

const bare = ({ slug, title }: (typeof games)[number]): DnaGame => ({ slug, title, coverUrl: cover(slug) });

const trait = (key: string, words: string, strength: number, ...places: number[]): DnaTrait => ({
    key,
    group: "play",
    words,
    strength,
    games: places.flatMap((place) => (games[place] ? [bare(games[place])] : [])),
});

const risk = (key: string, words: string, notForYou: number, forYou: number) => ({
    key,
    words,
    of: notForYou + forYou,
    notForYou,
    forYou,
});

const pick = (game: (typeof games)[number], i: number): DnaPick => ({
    ...bare(game),
    level: i < 4 ? "GREAT" : "GOOD",
    percentile: 97 - i * 3,
    because: [
        { key: "explore", group: "world", words: "seeing what is behind the hill" },
        { key: "style", group: "mood", words: "a look of its own" },
    ].slice(i % 2),
    shelf: game.status,
    hiddenGem: i % 5 === 2,
});

const state =
    addressKey("taste") === "objected"
        ? "OBJECTED"
        : demoState === "empty" || addressKey("taste") === "building"
          ? "BUILDING"
          : "READY";
const unrated = () => games.filter(({ rating, minutes }) => !rating && minutes > 60).slice(0, 6);

export const answers: DemoAnswers = {
    dna_mine: () => ({
        state,
        games: state === "READY" ? 31 : Math.min(3, games.length),
        needed: 5,
        goFor:
            state === "READY"
                ? [
                      trait("explore", "seeing what is behind the hill", 0.92, 0, 6, 29),
                      trait("story", "stories that stay with you", 0.78, 5, 1, 7),
                      trait("style", "a look of its own", 0.71, 12, 24, 10),
                      trait("build", "building something of your own", 0.55, 3, 16),
                      trait("together", "playing with friends", 0.42, 11, 9, 18),
                  ]
                : [],
        steerAround: state === "READY" ? [trait("dark", "dark places", 0.5), trait("speed", "going very fast", 0.3)] : [],
        putsYouOff:
            state === "READY"
                ? [risk("grind", "makes you do things twice", 5, 1), risk("crowd", "is full of strangers", 3, 2)]
                : [],
        fineWith: state === "READY" ? [risk("slow", "takes its time", 1, 8)] : [],
        rateNext: unrated().map(bare),
        fromHours: state === "READY" ? 6 : 0,
    }),
    dna_picks: () => ({
        state,
        fromLibrary: games
            .filter(({ minutes, source }) => source && minutes < 1800)
            .slice(0, 12)
            .map(pick),
        discover: games
            .filter(({ source }) => !source)
            .slice(0, 12)
            .map(pick),
    }),
    dna_friends: () => ({
        state,
        friends:
            state === "READY"
                ? people.slice(0, 6).map(({ username, displayName, avatarUrl }, i) => ({
                      username,
                      displayName,
                      avatarUrl,
                      level: i < 2 ? "GREAT" : "GOOD",
                      similarity: 0.91 - i * 0.07,
                      shared: ["stories that stay with you", "a look of its own", "playing with friends"][i % 3]!,
                  }))
                : [],
    }),
};
