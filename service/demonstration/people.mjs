// The people who live here. The first one is the account that a newcomer signs in to; they all follow each other.
// username | name | likes | dislikes | about them

const lines = `
mira | Mira Holm | explore story build cosy | scary grind | Reads every book in every game. Yes, those too.
kora | Kora Lind | together explore reflex dark | slow | One more dungeon. I said that an hour ago.
tamsin | Tamsin Okafor | cosy build humour | hard scary | My frogs have a railway and I am very proud.
oskar | Oskar Brandt | tactics long hard-won | crowd | Turn 412. Send sandwiches.
ravi_k | Ravi Kapoor | speed reflex style | slow long | Second place is the first to be noticed.
elodie | Élodie Marchand | story style puzzles | grind crowd | Finishes games. All of them. In order.
jonas_w | Jonas Wikström | dark tactics explore | crowd | Headphones on, lights off.
nina_p | Nina Petrescu | together humour speed | long | Will absolutely drop you off that platform.
yuki | Yuki Arai | puzzles style cosy | hard grind | Draws maps on paper.
femi | Femi Adeyemi | reflex speed hard-won | slow | Retry. Retry. Retry.
lupe | Lupe Serrano | build tactics together | scary | Builds the wall that you forgot.
halden | Halden Moe | explore dark long | crowd | Somewhere in the north, usually lost.
wren | Wren Castellane | humour cosy together | hard | Here for the bakery.
darius | Darius Feld | long story tactics | crowd grind | Has opinions about inventory screens.
stranger_42 | Pim van Dorp | reflex together | slow | New here!`;

export const people = lines
    .trim()
    .split("\n")
    .map((line) => {
        const [username, displayName, likes, dislikes, bio] = line.split("|").map((part) => part.trim());
        return { username, displayName, likes: likes.split(" "), dislikes: dislikes.split(" "), bio };
    });

/** He follows Mira without being followed back: his messages arrive as a request. */
export const stranger = "stranger_42";

/** Who plays what while the newcomer looks around: minutes since the start, and the line that a game may add. */
export const playing = [
    ["kora", "Marrowdeep", 74, "Depth 31, and climbing. Slowly."],
    ["tamsin", "Copperfen", 133, null],
    ["ravi_k", "Foxglove Circuit", 12, "Garden of the Mayor, lap 2 of 3"],
    ["nina_p", "Low Orbit Bakery", 41, "Morning rush with Wren"],
    ["wren", "Low Orbit Bakery", 40, "Morning rush with Nina"],
    ["oskar", "The Cartographer's Debt", 305, null],
];

/** Who is there without playing. */
export const online = ["elodie", "yuki", "lupe"];

export const reviews = [
    "I came for the harbour and stayed for the gossip.",
    "Lost a whole weekend and would like it back, so that I can lose it again.",
    "The middle drags. The last hour forgives everything.",
    "Play it with headphones. Then play it without, to be sure.",
    "Funnier than it has any right to be.",
    "I have questions, and the game has better ones.",
];

/** What waits behind Mira's bell: minutes ago, type, who, which game, and what else. */
export const notices = [
    [14, "FOLLOWED_RATING", "kora", "Marrowdeep", { ratingValue: 9 }],
    [52, "WISHLIST_SALE", null, "Nightferry", { note: "€11.99 instead of €19.99" }],
    [180, "FOLLOWED_REVIEW", "elodie", "Verdigris Hour"],
    [515, "NEW_FOLLOWER", "stranger_42", null],
    [2200, "REVIEW_REACTION", "tamsin", "Tidewright"],
    [4300, "FOLLOWED_WATCHED", "darius", "Candle Republic", { watchedMinutes: 90 }],
    [9000, "TV_LINKED", null, null, { note: "Living room" }],
];

/** Conversations as they stand: who wrote (> is Mira), how many minutes ago, what. */
export const talks = {
    kora: `
        1510 Did you get past the bellkeeper?
        1508 > Barely. He takes requests, by the way
        1507 WHAT
        1502 > Hum the tune from the ferry. He stops and listens.
        1500 That is the best thing you have ever told me
        95 Marrowdeep tonight? I found a door that was not there yesterday
        93 > Give me an hour, the bread is in the oven
        92 In the game or in your kitchen?
        91 > Yes
        6 I am at depth 31. It is very quiet. Come quickly`,
    tamsin: `
        2900 The frogs accepted the railway!!
        2894 > All of them?
        2893 There is one who writes letters to the paper
        2890 > I like him already
        38 Look at my new harbour when you have a moment`,
    oskar: `
        4400 > Are you still in the same match
        4395 It is not a match, it is a campaign
        4394 And yes`,
    elodie: `
        7300 I finished Verdigris Hour. Do not read anything about the third row.
        7290 > I have never wanted to know something more
        7288 Exactly.`,
    nina_p: `
        300 We need a fourth baker
        298 > I burn things
        297 That is why we need you, it is a speedrun`,
    stranger_42: `
        520 Hi! You rated Tidewright a 10 as well. Want to trade harbours?`,
};

/** What friends answer while nobody is signed in as them. */
export const answers = [
    "Ha! Tell me more",
    "Give me five minutes, I am nearly at a save point",
    "Yes. Always yes",
    "I was about to ask you the same thing",
    "Only if you bring the lantern this time",
    "That is what the frogs said",
    "Deal",
    "Wait, which ending did you get?",
    "On my way",
    "You are going to love the next part",
    "I have no idea, and I have played it twice",
];
