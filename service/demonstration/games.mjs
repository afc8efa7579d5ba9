// The catalogue of a world in which nobody has heard of our games. One line a game:
// title | year | genres | what it is like | what can put people off | studio | in one sentence

const lines = `
Tidewright | 2023 | Simulation, Adventure | build explore cosy | slow | Larkspur Works | Raise a harbour town from the wreckage that each tide leaves behind.
The Ninth Orchard | 2021 | Adventure, Puzzle | story puzzles cosy | slow | Pale Door | Inherit eight orchards from an aunt who swore there were nine.
Kiln Runner | 2024 | Platformer, Action | reflex speed style | hard | Hot Glaze | Sprint through a factory of living pottery before it fires.
Emberwake Hollow | 2022 | Role-playing, Adventure | explore story dark long | long grind | Nightjar Forge | A valley that burns every spring asks who keeps lighting it.
Copperfen | 2020 | Strategy, Simulation | build tactics long | long slow | Two Rivers Table | Drain a marsh, lay a railway, and keep the frogs on your side.
Low Orbit Bakery | 2024 | Simulation, Party | together humour cosy | crowd | Crumb Logic | Four bakers, no gravity, and the morning rush of a space station.
Vesper Switchyard | 2023 | Puzzle, Strategy | puzzles tactics style | hard | Signal & Sleeper | Send the night trains home without waking the city.
Thornwick Rally | 2022 | Racing | speed reflex together | hard | Gravel Choir | Rally stages through hedge mazes that grow back between runs.
Marrowdeep | 2021 | Survival, Horror | dark explore tactics | scary hard | Nightjar Forge | The mine goes down forever, and something has been coming up.
Snowglass Station | 2025 | Adventure, Survival | story dark explore | scary slow | Pale Door | Eleven people winter on the ice. The count at breakfast is twelve.
Gullwater Bay | 2019 | Simulation | cosy build together | grind | Larkspur Works | Fish, mend, gossip, and talk the lighthouse out of retiring.
Paper Admiral | 2022 | Strategy | tactics style humour | crowd | Fold & Sons | Naval battles on a child's desk, where the ink is still wet.
Static Harvest | 2024 | Role-playing, Simulation | build dark story | grind slow | Odd Furrow | Farm the frequencies of a dead radio station. Do not sell the voices.
Brinefall Colossus | 2023 | Action | reflex explore dark | hard | Cathedral Engine | Climb the drowned giants, and find out what they were holding down.
Moth & Meridian | 2020 | Adventure, Platformer | style story explore | slow | Soft Lantern | A moth crosses a continent by the light of other people's windows.
The Cartographer's Debt | 2021 | Role-playing, Strategy | explore tactics story long | long | Two Rivers Table | Everything you draw becomes true, and your creditors own the ink.
Ferrous Garden | 2025 | Strategy, Simulation | build tactics style | slow | Rustle | Grow a machine that eats rust, then persuade it to stop.
Saltmarsh Post | 2022 | Adventure | cosy story humour | slow | Soft Lantern | Deliver letters between villages that have not spoken in forty years.
Quillhaven | 2018 | Role-playing | long story explore | long grind | Cathedral Engine | A library-city where every book is a district and one is missing.
Ashlight Division | 2024 | Shooter | reflex together speed | crowd grind | Bluntforce Ltd | Squads of five hold the last lit streets until morning.
Hexwater | 2023 | Card game, Strategy | tactics puzzles dark | hard grind | Odd Furrow | Deal cards to a river that has opinions about you.
Lantern Tram | 2021 | Puzzle | cosy puzzles style | slow | Signal & Sleeper | One tram, one lamp, and stops that exist only while you look.
Oddbarrow | 2020 | Platformer, Puzzle | humour puzzles reflex | hard | Wobble Dept | Push a very heavy secret up a very long hill.
Palisade Nine | 2022 | Strategy, Shooter | tactics together build | crowd hard | Bluntforce Ltd | Build the wall by day. Argue about it by night. Stand on it at dawn.
Rustbound Riders | 2023 | Racing, Action | speed together style | crowd | Gravel Choir | Race scrapyard bikes for parts that your rivals are still using.
Sundial Heist | 2024 | Action, Puzzle | tactics puzzles together | hard | Quarter Past | Rob the same bank at every hour of one afternoon, all at once.
Velvet Reactor | 2019 | Simulation, Puzzle | puzzles build humour | hard | Crumb Logic | Run a power station that takes requests.
Wickerfall | 2025 | Adventure, Horror | dark story cosy | scary | Odd Furrow | A harvest festival in a village that is one guest short.
Zephyr Dockyard | 2021 | Simulation | build cosy style | slow | Larkspur Works | Refit airships for captains who never say where they are going.
Auric Tide | 2022 | Role-playing, Action | explore reflex long | grind long | Cathedral Engine | Gold washes ashore every night. So do the people who lost it.
Bramble & Bolt | 2023 | Platformer, Party | together humour reflex | crowd | Wobble Dept | A hedgehog and a hinge escape from a garden shed.
Cinder Choir | 2024 | Action, Party | style speed reflex | hard | Hot Glaze | Fight in time with a choir that sings what you do next.
Deadreckon Deep | 2020 | Survival, Simulation | explore dark tactics | scary slow | Signal & Sleeper | A submarine, a stopwatch and a map that somebody has corrected.
Eighth Bell | 2023 | Adventure, Puzzle | story puzzles dark | slow | Quarter Past | Relive the last watch of a ship until somebody answers the bell.
Foxglove Circuit | 2025 | Racing | speed style reflex | grind | Gravel Choir | Night races through gardens where the flowers vote on the winner.
Glimmerhaul | 2022 | Adventure, Simulation | together explore build | grind | Rustle | Haul crystals out of the dark with friends you may have to leave.
Harrow Peak | 2021 | Sports, Adventure | reflex explore hard-won | hard | Thin Air Club | Climb one mountain. It has all year to think of something.
Inkfathom | 2024 | Card game, Adventure | tactics story style | slow | Fold & Sons | Dive into a story with a hand of verbs and one breath of air.
Juniper Protocol | 2023 | Shooter, Strategy | tactics reflex story | hard | Cold Kettle | Two agents, one radio, and orders that arrive a day early.
Knucklebone Court | 2020 | Card game, Party | together humour tactics | crowd | Fold & Sons | Win the crown by cheating better than the king.
Lumen Drift | 2019 | Racing, Puzzle | speed cosy style | slow | Soft Lantern | Steer a spark through the wiring of a sleeping city.
Mudlark Kings | 2022 | Simulation, Strategy | build humour tactics | grind | Two Rivers Table | Rule the riverbank, one boot and one half coin at a time.
Nightferry | 2021 | Adventure | story dark style | slow | Pale Door | Take passengers across. Listen. Decide who pays.
Opal Garrison | 2023 | Strategy | tactics build long | long hard | Cold Kettle | Defend a fortress that everyone agrees is not worth it.
Pocket Glacier | 2024 | Puzzle, Simulation | cosy puzzles build | slow | Thin Air Club | Keep a very small glacier alive in a very warm flat.
Quiet Engines | 2025 | Role-playing | story explore style | slow long | Rustle | Robots on pilgrimage, and the long silence they are looking for.
Ravel City | 2020 | Action, Adventure | explore speed humour | grind | Wobble Dept | Swing through a city of wool. Mind the scissors.
Starch & Sabre | 2022 | Action, Party | humour reflex together | crowd | Hot Glaze | Duels of honour between tailors who hem to kill.
Tallow Road | 2018 | Survival, Role-playing | dark long tactics | hard long | Nightjar Forge | Carry a candle across a country that has forgotten the sun.
Umbra Kart League | 2024 | Racing, Party | together speed humour | crowd | Quarter Past | Only your shadow may cross the line first.
Verdigris Hour | 2023 | Adventure, Puzzle | story puzzles style | slow | Pale Door | A clockwork opera, sabotaged from the third row.
Wolfram Summit | 2021 | Strategy, Simulation | tactics build hard-won | hard | Cold Kettle | Run the last light-bulb factory through the longest winter.
Yonderling | 2022 | Adventure | explore cosy story | slow | Soft Lantern | Somebody small sets out to see where the kite went.
Zinc Parade | 2020 | Simulation, Party | humour build together | grind | Crumb Logic | Build the worst parade float that still passes inspection.
Boreal Signal | 2025 | Shooter, Survival | together dark reflex | scary crowd | Bluntforce Ltd | The northern lights have started to answer.
Candle Republic | 2021 | Strategy, Role-playing | tactics story long | long | Two Rivers Table | Govern a nation that goes out when the door is opened.
Drumlin | 2019 | Sports, Puzzle | cosy puzzles reflex | hard | Thin Air Club | Golf on hills that turn over in their sleep.
Echo Tannery | 2022 | Horror, Puzzle | dark puzzles story | scary | Odd Furrow | Every sound that you make is still in the building.
Feral Clockwork | 2023 | Action, Role-playing | reflex build speed | grind hard | Rustle | Tame wind-up beasts, and be home before they run down.
Grain of Thunder | 2024 | Role-playing, Action | long explore together | long crowd | Cathedral Engine | A storm was stolen. The farms would like it back.`;

export const games = lines
    .trim()
    .split("\n")
    .map((line) => {
        const [title, year, genres, traits, risks, studio, summary] = line.split("|").map((part) => part.trim());
        return {
            title,
            year: Number(year),
            genres: genres.split(", "),
            traits: traits.split(" "),
            risks: risks.split(" "),
            studio,
            summary,
        };
    });

/** What a taste is made of: in which group a trait stands, and how a person would say it. */
export const traitWords = {
    build: ["play", "building something of your own"],
    tactics: ["play", "thinking three moves ahead"],
    puzzles: ["play", "puzzles that give in slowly"],
    reflex: ["play", "quick hands"],
    speed: ["play", "going very fast"],
    "hard-won": ["play", "victories that take all evening"],
    together: ["people", "playing with friends"],
    story: ["world", "stories that stay with you"],
    explore: ["world", "seeing what is behind the hill"],
    long: ["world", "worlds to live in for months"],
    dark: ["mood", "dark places"],
    cosy: ["mood", "calm evenings"],
    humour: ["mood", "games that make you laugh"],
    style: ["mood", "a look of its own"],
};

export const riskWords = {
    slow: "takes its time",
    hard: "shows no mercy",
    grind: "makes you do things twice",
    long: "wants months of you",
    scary: "frightens people",
    crowd: "is full of strangers",
};
