// Forty games that exist nowhere else.

import type { GameSource, LibraryStatus } from "../records";
import type { Poster, Scene } from "./art";

export interface DemoGame extends Poster {
    slug: string;
    maker: string;
    year: number;
    genres: string[];
    about: string;
    /** Where it comes from on this PC; null for a game that is only on the shelf. */
    source: GameSource | null;
    installed: boolean;
    minutes: number;
    /** Days since it was last played. */
    played: number | null;
    rating: number | null;
    status: LibraryStatus;
    /** What others think of it, from 0 to 10. */
    index: number;
}

type Row = [
    title: string,
    scene: Scene,
    colours: string,
    maker: string,
    year: number,
    genres: string,
    source: GameSource | "",
    installed: 0 | 1,
    hours: number,
    played: number | null,
    rating: number | null,
    status: LibraryStatus,
    index: number,
    about: string,
];

const ROWS: Row[] = [
    ["Saltglass Harbor", "sea", "#1d2b4f #e98a5b #ffd9a0 #14303d", "Longshore Games", 2024, "Adventure, Simulation", "STEAM", 1, 86.4, 0.1, 9, "PLAYING", 8.9, "Captain a patched-up trawler along a coast where the tide brings back more than fish. Trade with the harbours, repair the lighthouses, and find out who has been turning them off."],
    ["Ninefold Crown", "spire", "#2a1440 #b0468a #ffb3c7 #170c22", "Halvard & Roe", 2023, "RPG, Strategy", "GOG", 1, 142, 1.1, 10, "COMPLETED", 9.3, "Nine heirs, one throne, and a court that remembers everything you say. A tactical role-playing game in which every battle can be won before it begins."],
    ["Kilometre Zero", "road", "#1b0f3b #ff5d8f #ffd34e #140a26", "Apex Nord", 2025, "Racing", "STEAM", 1, 23.5, 0.4, 8, "PLAYING", 8.1, "Rally through the night from one end of a country to the other, with a co-driver who reads the road from a map that is sometimes wrong."],
    ["Ironmoss", "works", "#0d2a26 #3c7a57 #b7f07a #0a1a15", "Small Furnace", 2022, "Simulation, Strategy", "STEAM", 1, 311, 3, 9, "PLAYED", 9.0, "Build a factory that grows. Living machines spread over an empty world, and each of them wants something from its neighbour."],
    ["Velvet Orbit", "orbit", "#0b0d2a #5b3fa8 #ff9ec4 #241046", "Parallax Nine", 2024, "Racing, Action", "EPIC", 1, 41.2, 6, 7, "PLAYED", 7.8, "Anti-gravity racing around planets that are also the steering wheel: use their pull, or lose to someone who does."],
    ["The Lantern Tax", "city", "#0c1a2e #2f5d7c #ffcf70 #081019", "Ink & Ember", 2023, "Adventure, Puzzle", "GOG", 1, 14.1, 12, 9, "COMPLETED", 8.8, "A detective story in a city that taxes light. Follow the money through streets that nobody wants to see clearly."],
    ["Thornwake", "forest", "#10241f #5d8b63 #e8f5b0 #0a1713", "Copse Studio", 2025, "Action, Adventure", "STEAM", 1, 58.7, 2, 9, "PLAYING", 9.1, "The forest woke up angry. Cross it with a sword that grows, a fox that lies, and a map that the trees keep redrawing."],
    ["Dust Cathedral", "dunes", "#3b1420 #d0573b #ffd08a #28100f", "Vesper Works", 2021, "Action, RPG", "STEAM", 1, 97.3, 40, 10, "COMPLETED", 9.2, "Pilgrims walk into the desert and kings walk out. A hard, fair and beautiful fight through a cathedral as large as a country."],
    ["Starling Protocol", "city", "#08131f #1d6f8a #7df3ff #050b12", "Redline Twelve", 2024, "Shooter, Tactical", "BATTLENET", 1, 188, 0.9, 7, "PLAYING", 8.0, "Five against five in a city that votes on its own rules between the rounds."],
    ["Fathom Line", "deep", "#0a4a63 #07293d #9af0e6 #04141f", "Ballast", 2022, "Simulation, Horror", "EPIC", 1, 19.8, 25, 8, "PLAYED", 8.4, "You, two friends and an old submarine, mapping a trench that gets deeper every time you measure it."],
    ["Moonless Market", "spire", "#0d1233 #39408f #ffe38a #090b20", "Third Shelf", 2025, "Card game, Strategy", "STEAM", 1, 64, 0.6, 8, "PLAYING", 8.7, "A market that opens only when there is no moon, and cards that remember who played them last."],
    ["Glacier Nine", "peaks", "#12335a #9cc9e8 #ffffff #16314d", "Polar Desk", 2023, "Survival, Co-op", "XBOX", 1, 36.5, 17, 7, "PLAYED", 7.9, "Run the last research station on a moving glacier. Keep the heating on, keep the radio on, keep each other on."],
    ["Bright Little Robots", "shapes", "#f2b544 #e5603b #2fbfa5 #20324a", "Tin & Button", 2024, "Puzzle, Platformer", "GOG", 1, 9.2, 8, 9, "COMPLETED", 8.9, "Six tiny robots with one good idea each. Put them in the right order and they build you a way home."],
    ["Copper Saints", "dunes", "#5a2a1a #e09a4e #fff0b8 #3a1a10", "Longshore Games", 2020, "Action, Open world", "UBISOFT", 1, 71.6, 90, 8, "PLAYED", 8.2, "Three outlaws, one railway and a town that pays in copper. Ride, bluff and build your way to an honest end."],
    ["Quiet Voltage", "city", "#1a0a2b #7a1f6d #ff5fa2 #0d0616", "Nightjar", 2025, "Stealth, Action", "EPIC", 1, 12.8, 4, null, "PLAYING", 8.3, "Steal the power, not the jewels. Every lamp you drain makes the building darker and you braver."],
    ["Tidebound", "sea", "#0f2f4a #3f9bb0 #fff2c4 #0c2233", "Blue Ledger", 2021, "RPG, Adventure", "STEAM", 1, 120, 200, 9, "COMPLETED", 8.6, "Sail where the maps end, with a crew that argues about it."],
    ["Clockwork Orchard", "works", "#3a2514 #c98a3a #ffe9a8 #24170c", "Small Furnace", 2025, "Simulation, Cosy", "STEAM", 1, 27.4, 0.2, 8, "PLAYING", 8.5, "Inherit an orchard that runs on springs. Wind it up in spring, harvest it in autumn, and mend it all winter."],
    ["Echo Foundry", "works", "#141c33 #4b5fa8 #8fd3ff #0b1020", "Halvard & Roe", 2022, "Platformer, Action", "GOG", 1, 33, 60, 8, "COMPLETED", 8.8, "Every sound you make comes back as a platform. Learn to jump in rhythm with yourself."],
    ["Polar Relay", "peaks", "#0d1f3c #5f7fd0 #c9f7ff #101c38", "Apex Nord", 2024, "Sports, Co-op", "XBOX", 1, 7.5, 30, null, "PLAYED", 7.2, "Four friends, one sledge and eight hundred kilometres of bad ideas."],
    ["Hush Island", "forest", "#0b1420 #33506b #d8f0ff #070d15", "Ballast", 2023, "Horror, Adventure", "STEAM", 1, 11.3, 45, 7, "COMPLETED", 8.1, "Nobody speaks on the island. You will find out why about one minute after you do."],
    ["Rook & Raven", "shapes", "#1e2a38 #c23b3b #f0d9a8 #31475e", "Third Shelf", 2022, "Strategy, Puzzle", "GOG", 1, 52, 5, 9, "PLAYED", 8.7, "A duel on a board that both players redraw. Easy to learn, and then it looks back at you."],
    ["Vanta Circuit", "road", "#020b14 #0b6a75 #7dffcf #031019", "Redline Twelve", 2025, "Shooter, Multiplayer", "RIOT", 1, 204, 0.05, 8, "PLAYING", 8.4, "The fastest arena there is: no walls, no waiting, and a floor that keeps the score."],
    ["Nightshift Diner", "city", "#2b0f2e #c4486a #ffdf7e #1a0a1e", "Tin & Button", 2024, "Simulation, Cosy", "EPIC", 1, 16, 14, 8, "PLAYED", 8.0, "Pour coffee for the people who are awake at four. Some of them are in trouble, and one of them is you."],
    ["Wolfram Skies", "peaks", "#4a1d2f #f08a5d #ffe7b0 #331a26", "Vesper Works", 2021, "Action, Simulation", "EA", 1, 44, 75, 7, "PLAYED", 7.7, "Dogfights above the mountains of a war that history left out."],
    ["Parallel Choir", "shapes", "#2a1e5c #8a4fff #ffd166 #118ab2", "Parallax Nine", 2023, "Puzzle, Music", "", 0, 6.1, null, 10, "COMPLETED", 9.0, "Arrange voices that have never met until they sing the door open."],
    ["Ashgrove Academy", "spire", "#16302b #6aa58a #fff3b0 #0e1f1b", "Copse Studio", 2024, "RPG, Magic", "STEAM", 0, 38, 130, 8, "ON_HOLD", 8.3, "Seven years at a school where the exams cast spells on you."],
    ["Gravel Kings", "road", "#3d1a0f #e3703a #ffe08a #1f0f0a", "Apex Nord", 2022, "Racing", "STEAM", 0, 29, 210, 7, "PLAYED", 7.6, "Old cars, older roads and a championship that nobody admits to running."],
    ["Blossom Siege", "forest", "#3d1a3a #e58fb1 #fff0f5 #2a1428", "Blue Ledger", 2023, "Strategy, Tower defence", "EPIC", 0, 13, 160, 8, "PLAYED", 8.1, "Defend the garden with the garden."],
    ["Marrow Deep", "deep", "#3b0f1c #1d0710 #ff8f6b #12050a", "Vesper Works", 2025, "RPG, Dungeon crawler", "STEAM", 0, 0, null, null, "WANT_TO_PLAY", 8.9, "The dungeon is alive, and you are the fever."],
    ["The Last Cartographer", "peaks", "#1f3b36 #c7b36a #fff6cf #1a2f2b", "Ink & Ember", 2024, "Adventure, Exploration", "GOG", 0, 21, 95, 9, "COMPLETED", 9.1, "Draw the map, and the land agrees with you. Mostly."],
    ["Signal Ghosts", "city", "#0c0f14 #3a5a40 #b6ff9c #07090c", "Nightjar", 2024, "Horror, Co-op", "STEAM", 0, 18, 110, 7, "PLAYED", 8.0, "Four radios, one haunted frequency. Do not answer the fifth."],
    ["Hexagon Blues", "shapes", "#10243f #2274a5 #f75c03 #f1c40f", "Parallax Nine", 2021, "Music, Rhythm", "", 0, 15, null, 8, "PLAYED", 8.2, "Jazz you can lose at."],
    ["Crown of Static", "orbit", "#120b1f #b8336a #ffd6e8 #3d0f2b", "Redline Twelve", 2025, "Roguelite, Action", "", 0, 0, null, null, "WANT_TO_PLAY", 8.8, "Take the throne of a dead television network, one channel at a time."],
    ["Terraforge Minor", "orbit", "#0a1a24 #3d8c7c #d6ffb7 #12363a", "Small Furnace", 2023, "Strategy, Simulation", "STEAM", 0, 77, 300, 8, "PLAYED", 8.5, "A small planet, a large budget and a very patient moss."],
    ["Skylark Depot", "road", "#274060 #f6ae2d #fff1c9 #1b2a3f", "Longshore Games", 2022, "Simulation", "UBISOFT", 0, 8, 240, 6, "DROPPED", 7.1, "Run the last night train, and everyone on it."],
    ["Sundial Runner", "dunes", "#5c1a4b #ff7b54 #ffe29a #3b1236", "Tin & Button", 2024, "Platformer", "", 0, 4, null, 7, "PLAYED", 7.9, "You only exist while the sun moves. So move it."],
    ["Ferrous Bloom", "works", "#2b1030 #a44a8f #ffc1e3 #1a0a1e", "Halvard & Roe", 2025, "Action, Mecha", "", 0, 0, null, null, "WANT_TO_PLAY", 8.6, "Pilot a war machine that would rather be a greenhouse."],
    ["Oak & Anvil", "forest", "#24331a #b8a04c #fff4c2 #18230f", "Copse Studio", 2020, "Simulation, Cosy", "MANUAL", 1, 49, 22, 9, "PLAYED", 8.7, "Found a village where everybody is good at one thing and terrible at resting."],
    ["Kestrel Valley", "peaks", "#2c4a6b #f4c095 #fff3d6 #2a3f35", "Blue Ledger", 2023, "Simulation, Cosy", "STEAM", 1, 83, 9, 9, "PLAYING", 8.8, "Raise birds, mend walls and win back a valley from the weather."],
    ["Paper Armada", "sea", "#34495e #e8b4a0 #fffaf0 #2b3a4a", "Third Shelf", 2022, "Strategy", "EA", 1, 25, 50, 8, "PLAYED", 8.3, "Fold your fleet before the tide comes in. A sea battle in which every ship was a letter once."],
];

export const GAMES: DemoGame[] = ROWS.map((row) => {
    const [title, scene, colours, maker, year, genres, source, installed, hours, played, rating, status, index, about] = row;
    return {
        slug: title.toLowerCase().replace(/[^a-z0-9]+/g, "-"),
        title,
        scene,
        colours: colours.split(" ") as DemoGame["colours"],
        maker,
        year,
        genres: genres.split(", "),
        source: source || null,
        installed: installed === 1,
        minutes: Math.round(hours * 60),
        played,
        rating,
        status,
        index,
        about,
    };
});
