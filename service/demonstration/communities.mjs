// Two servers that Mira is on, and one that she is invited to.

export const servers = [
    {
        name: "Harbour Masters",
        slug: "harbour",
        color: "#38bdf8",
        icon: "⚓",
        owner: "mira",
        about: "Tidewright harbours, big and leaky.",
        members: ["mira", "kora", "tamsin", "yuki", "lupe", "wren"],
        channels: [
            ["general", "TEXT"],
            ["screenshots", "TEXT"],
            ["trade", "TEXT"],
            ["Quayside", "VOICE"],
        ],
    },
    {
        name: "Night Shift",
        slug: "nightshift",
        color: "#a78bfa",
        icon: "🌙",
        owner: "jonas_w",
        about: "Dark games, warm people.",
        members: ["jonas_w", "mira", "kora", "halden", "darius"],
        channels: [
            ["general", "TEXT"],
            ["spoilers", "TEXT"],
            ["Lantern Room", "VOICE"],
        ],
    },
    {
        name: "Gravel Choir Racing",
        slug: "gravel",
        color: "#fb923c",
        icon: "🏁",
        owner: "ravi_k",
        about: "Faster, but tidy.",
        members: ["ravi_k", "nina_p", "femi"],
        channels: [
            ["general", "TEXT"],
            ["Pit Lane", "VOICE"],
        ],
    },
];
