import { addressKey, type ActivityItem, type DnaMatch, type PersonPage } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { ME, STRANGER, type DemoPerson } from "@/bridge/demo/people";
import { ago, cover, games, people } from "@/bridge/demo/world";

const BIOS = [
    "I explore every corner before I open the next door. Ask me about foxes.",
    "Fast cars, faster decisions.",
    "Lighthouses. That is the whole personality.",
    "",
    "Deckbuilder in games and, since the flat, in real life.",
];

const unfollowed = new Set<string>([STRANGER.username]);
const find = (username: string) => [ME, STRANGER, ...people].find((one) => one.username === username);
const line = ({ username, displayName, avatarUrl }: DemoPerson) => ({ username, displayName, avatarUrl });

function pageOf(person: DemoPerson): PersonPage {
    const at = Math.max(0, people.indexOf(person));
    const theirs = games.filter((_, i) => (i * 7 + at) % 3 === 0).slice(0, 14);
    const bare = (game: (typeof games)[number]) => ({ slug: game.slug, title: game.title, coverUrl: cover(game.slug) });
    const did = (type: string, game: number, minutes: number, more: Partial<ActivityItem> = {}): ActivityItem[] =>
        theirs[game]
            ? [
                  {
                      id: `${type}${game}`,
                      type,
                      at: ago(minutes),
                      who: { ...line(person), you: person === ME },
                      game: bare(theirs[game]),
                      target: null,
                      rating: null,
                      excerpt: null,
                      ...more,
                  },
              ]
            : [];
    return {
        profile: {
            ...line(person),
            bio: BIOS[at % BIOS.length] || null,
            location: ["Aarhus", "Hamburg", "Lagos", "Brno", "Bologna"][at % 5]!,
            pronouns: at % 3 ? null : "she/her",
            joinedAt: ago(700_000 + at * 90_000),
            followers: 12 + ((at * 37) % 90),
            following: 9 + ((at * 23) % 60),
            you: person === ME,
            youFollow: person !== ME && !unfollowed.has(person.username),
            followsYou: person !== ME && person !== STRANGER,
        },
        overview:
            person === STRANGER
                ? { games: 0, minutes: 0, ratings: 0, favourites: [] }
                : {
                      games: 86 + at * 13,
                      minutes: 60 * (640 + at * 210),
                      ratings: 41 + at * 5,
                      favourites: theirs.slice(0, 6).map(bare),
                  },
        common: {
            items:
                person === STRANGER
                    ? []
                    : theirs.slice(2, 10).map((game, i) => ({
                          ...bare(game),
                          yourRating: game.rating,
                          theirRating: i % 4 === 3 ? null : 10 - ((i * 3) % 5),
                          yourMinutes: game.minutes,
                          theirMinutes: 300 + i * 700,
                      })),
        },
        activity: {
            items:
                person === STRANGER
                    ? []
                    : [
                          ...did("REVIEWED", 1, 75, {
                              rating: 9,
                              excerpt: "Twenty hours in and it still surprises me. Bring a friend.",
                          }),
                          ...did("COMPLETED", 3, 1900),
                          ...did("RATED", 4, 4300, { rating: 8 }),
                          ...did("WANTS", 5, 9000),
                      ],
        },
    };
}

// "&open=@theo" starts on Theo's page, as if another program had asked for it.
let asked = addressKey("open");

export const answers: DemoAnswers = {
    take_open_request() {
        const target = asked;
        asked = null;
        return target ? [target, ""] : null;
    },
    person_page({ username }) {
        const person = find(username);
        if (!person) throw "rejected:404";
        return pageOf(person);
    },
    person_follow({ username, on }) {
        if (on) unfollowed.delete(username);
        else unfollowed.add(username);
        return null;
    },
    person_dna_match({ username }): DnaMatch {
        const none = { level: null, similarity: null, bothGoFor: [], differ: [], playTogether: [] };
        if (username === STRANGER.username) return { state: "THEIRS_BUILDING", ...none };
        const trait = (key: string, words: string) => ({ key, group: "play", words, strength: 0.7, games: [] });
        return {
            state: "READY",
            level: "GREAT",
            similarity: 0.87,
            bothGoFor: [
                trait("explore", "seeing what is behind the hill"),
                trait("story", "stories that stay with you"),
                trait("style", "a look of its own"),
            ],
            differ: [
                { key: "speed", group: "play", words: "going very fast", youMore: true },
                { key: "dark", group: "mood", words: "dark places", youMore: false },
            ],
            playTogether: games.slice(10, 14).map((game) => ({
                slug: game.slug,
                title: game.title,
                coverUrl: cover(game.slug),
                coop: true,
                yourShelf: game.status,
                theirShelf: null,
            })),
        };
    },
};
