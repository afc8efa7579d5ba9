// Covers, backdrops and faces for a world without photographs: drawn from a game's character, the same each time.

import { chance } from "../demonstration/world.mjs";

// sky above, sky below, far land, middle land, near land, light
const moods = {
    dark: [
        ["#0b1026", "#3a2a5e", "#241c44", "#161230", "#0a0818", "#ffd27a"],
        ["#071a1e", "#1d4b4a", "#12322f", "#0b211f", "#05110f", "#9bf3c9"],
        ["#1a0b14", "#6b1f2b", "#3c1420", "#240c15", "#12060b", "#ff9a6b"],
    ],
    cosy: [
        ["#f7b267", "#f9dfa8", "#e07a5f", "#a3504a", "#5b2a35", "#fff3d6"],
        ["#8fc1b5", "#f3e9d2", "#6a9c89", "#3f6f63", "#1f4540", "#fff8e7"],
        ["#e8a0a8", "#fbe3d3", "#b96d85", "#7d4566", "#432647", "#fff1e6"],
    ],
    style: [
        ["#ff5e62", "#ffc371", "#7b2d6b", "#4a1c55", "#210f33", "#fff0c2"],
        ["#13547a", "#80d0c7", "#0f6a7a", "#0a4658", "#052635", "#f4ffe8"],
        ["#5b2be0", "#f36bb5", "#3a1ba0", "#241070", "#120840", "#ffe66b"],
    ],
    open: [
        ["#2e86ab", "#cfe8ef", "#5f8f7b", "#38634f", "#183a2f", "#fff6d0"],
        ["#f08a4b", "#fbd9a0", "#9c5a3c", "#653628", "#321a18", "#fffbe8"],
        ["#4b6cb7", "#b9c9ee", "#45538c", "#2b3462", "#151a38", "#fff2b8"],
    ],
};

export function drawCover(game) {
    const scene = sceneOf(game, 600, 900);
    const [first, ...others] = titleLines(game.title);
    const size = Math.min(112, 740 / Math.max(...[first, ...others].map((line) => line.length)));
    const top = 880 - size * (others.length + 1) - 46;
    const [family, spacing] = [
        ["Georgia, 'DejaVu Serif', serif", 0],
        ["'Space Grotesk', Inter, 'DejaVu Sans', sans-serif", 1],
    ][Math.floor(2 * chance(game.title, "face"))];
    const lines = [first, ...others]
        .map(
            (line, index) =>
                `<text x="300" y="${top + size * (index + 0.95)}" font-size="${size}" letter-spacing="${spacing}">${safe(line)}</text>`,
        )
        .join("");
    return svg(
        600,
        900,
        `${scene.picture}
        <linearGradient id="shade" x2="0" y2="1"><stop offset=".5" stop-opacity="0"/><stop offset="1" stop-color="${scene.near}" stop-opacity=".92"/></linearGradient>
        <rect width="600" height="900" fill="url(#shade)"/>
        <g font-family="${family}" font-weight="700" text-anchor="middle" fill="${scene.light}">${lines}
        <text x="300" y="866" font-size="20" letter-spacing="4" opacity=".75" font-weight="400">${safe(game.studio.toUpperCase())}</text></g>`,
    );
}

/** The same world, seen from elsewhere: `view` 0 is the wide picture behind a game's page, others are screenshots. */
export const drawView = (game, view) => svg(1600, 900, sceneOf(game, 1600, 900, view).picture);

/** Nobody's likeness: a creature with a temper. */
export function drawFace(name) {
    const of = (what) => chance(name, what);
    const hue = Math.floor(360 * of("hue"));
    const skin = `hsl(${hue} 65% 62%)`;
    const dark = `hsl(${hue} 60% 18%)`;
    const ears = [
        `<path d="M62 92 L70 30 L118 74 Z M194 92 L186 30 L138 74 Z"/>`,
        `<circle cx="72" cy="66" r="28"/><circle cx="184" cy="66" r="28"/>`,
        `<rect x="84" y="14" width="26" height="80" rx="13"/><rect x="146" y="14" width="26" height="80" rx="13"/>`,
        `<path d="M128 60 V26" stroke="${skin}" stroke-width="8"/><circle cx="128" cy="22" r="12"/>`,
    ][Math.floor(4 * of("ears"))];
    const mouth = [`M104 172 Q128 196 152 172`, `M110 178 H146`, `M100 168 Q128 206 156 168 Z`, `M112 174 Q128 186 144 174`][
        Math.floor(4 * of("mouth"))
    ];
    const eye = 9 + 7 * of("eyes");
    return svg(
        256,
        256,
        `<rect width="256" height="256" fill="hsl(${(hue + 150 + 60 * of("back")) % 360} 45% 30%)"/>
        <g fill="${skin}">${ears}<path d="M40 256 V150 a88 88 0 0 1 176 0 V256 Z"/></g>
        <g fill="${dark}"><circle cx="${98 - 6 * of("wide")}" cy="138" r="${eye}"/><circle cx="${158 + 6 * of("wide")}" cy="138" r="${eye}"/></g>
        <g fill="#fff"><circle cx="102" cy="133" r="4"/><circle cx="162" cy="133" r="4"/></g>
        <path d="${mouth}" fill="${of("mouth") > 0.5 ? dark : "none"}" stroke="${dark}" stroke-width="6" stroke-linecap="round"/>`,
    );
}

function sceneOf(game, width, height, view = "cover") {
    const of = (...what) => chance(game.title, String(view), ...what.map(String));
    const mood = moods[["dark", "cosy", "style"].find((one) => game.traits.includes(one)) ?? "open"];
    const [high, low, far, middle, near, light] = mood[Math.floor(mood.length * chance(game.title, "colours"))];
    const horizon = height * (0.5 + 0.08 * of("horizon"));
    const sun = {
        x: width * (0.2 + 0.6 * of("sun")),
        y: horizon - height * (0.08 + 0.22 * of("noon")),
        r: height * (0.05 + 0.09 * of("size")),
    };
    const stars = game.traits.includes("dark")
        ? Array.from(
              { length: 60 },
              (_, star) =>
                  `<circle cx="${round(width * of("x", star))}" cy="${round(horizon * of("y", star))}" r="${round(1 + 1.6 * of("r", star))}"/>`,
          ).join("")
        : "";
    const layers = [far, middle, near].map((colour, depth) => {
        const base = horizon + height * 0.11 * depth;
        return (
            `<path fill="${colour}" d="${ridge(width, height, base, height * (0.16 - 0.03 * depth), (step) => of("ridge", depth, step), game.traits.includes("cosy"))}"/>` +
            (depth === 1 ? motif(game, width, height, base, { near, light }, of) : "")
        );
    });
    return {
        light,
        near,
        picture: `<linearGradient id="sky" x2="0" y2="1"><stop stop-color="${high}"/><stop offset=".65" stop-color="${low}"/></linearGradient>
            <radialGradient id="glow"><stop stop-color="${light}" stop-opacity=".55"/><stop offset="1" stop-color="${light}" stop-opacity="0"/></radialGradient>
            <rect width="${width}" height="${height}" fill="url(#sky)"/><g fill="${light}" opacity=".7">${stars}</g>
            <circle cx="${round(sun.x)}" cy="${round(sun.y)}" r="${round(sun.r * 4)}" fill="url(#glow)"/>
            <circle cx="${round(sun.x)}" cy="${round(sun.y)}" r="${round(sun.r)}" fill="${light}"/>${layers.join("")}`,
    };
}

/** A line of hills: soft for gentle games, broken for others. */
function ridge(width, height, base, swing, of, soft) {
    const steps = Math.round(width / 75);
    const points = Array.from({ length: steps + 1 }, (_, step) => [
        round((width * step) / steps),
        round(base - swing * of(step) * (soft ? 0.6 : 1)),
    ]);
    const line = soft
        ? points
              .slice(1)
              .map(([x, y], index) => `S${round(x - width / steps / 2)} ${y} ${x} ${y}`)
              .join(" ")
        : points
              .slice(1)
              .map(([x, y]) => `L${x} ${y}`)
              .join(" ");
    return `M0 ${height} L${points[0].join(" ")} ${line} L${width} ${height} Z`;
}

/** What the game is about, standing on the middle hills. */
function motif(game, width, height, base, { near, light }, of) {
    const is = (trait) => game.traits.includes(trait);
    const x = width * (0.28 + 0.44 * of("motif"));
    const unit = height / 30;
    const place = (content, shift = 0) =>
        `<g fill="${near}" transform="translate(${round(x + shift)} ${round(base - unit * 1.5)}) scale(${round(unit)})">${content}</g>`;
    const lit = (shape) => `<g fill="${light}">${shape}</g>`;
    if (is("speed")) {
        return place(
            `<path d="M-9 12 L-.6 -1 H.6 L9 12 Z"/>${lit(`<path d="M-.15 0 h.3 l.1 1.4 h-.5 Z M-.35 2.4 h.7 l.15 2 h-1 Z M-.7 6 h1.4 l.3 4 h-2 Z"/>`)}`,
        );
    }
    if (is("build")) {
        const houses = Array.from({ length: 7 }, (_, house) => {
            const [left, tall] = [house * 1.9 - 6.6, 1.4 + 3.2 * of("house", house)];
            return `<path d="M${left} 4 V${round(-tall)} l.8 -.9 .8 .9 V4 Z"/>${lit(`<rect x="${round(left + 0.5)}" y="${round(0.6 - tall)}" width=".5" height=".6"/>`)}`;
        });
        return place(houses.join(""));
    }
    if (is("puzzles")) {
        return place(
            Array.from(
                { length: 4 },
                (_, ring) =>
                    `<path fill="none" stroke="${ring % 2 ? near : light}" stroke-width=".5" d="M${-2 - ring * 1.3} 3 V-2 a${2 + ring * 1.3} ${2 + ring * 1.3} 0 0 1 ${4 + ring * 2.6} 0 V3"/>`,
            ).join(""),
        );
    }
    if (is("tactics")) {
        return place(
            [-5, -1.5, 2.5, 6]
                .map(
                    (flag, index) =>
                        `<path d="M${flag} 5 V${-3 - (index % 2) * 2} h.25 V5 Z"/><path fill="${light}" d="M${flag + 0.25} ${-3 - (index % 2) * 2} l2.4 .8 -2.4 .9 Z"/>`,
                )
                .join(""),
        );
    }
    if (is("dark")) {
        return place(
            `<path d="M-1.6 6 L-1 -6 H1 L1.6 6 Z M-1.5 -6 H1.5 V-6.8 H-1.5 Z M-1 -6.8 L0 -9 1 -6.8 Z"/>${lit(`<rect x="-.4" y="-5.2" width=".8" height="1"/><path opacity=".25" d="M0 -4.7 L-16 -7.5 V-1.5 Z"/>`)}`,
        );
    }
    if (is("together")) {
        return place(
            [-4, 0, 4]
                .map(
                    (one, index) =>
                        `<path fill="${index === 1 ? light : near}" d="M${one} ${-4 - (index % 2) * 3} m-1.6 0 a1.6 1.7 0 1 1 3.2 0 q0 1.4 -1.2 2.4 h-.8 q-1.2 -1 -1.2 -2.4 Z m1.2 2.8 h.8 v.7 h-.8 Z"/>`,
                )
                .join(""),
        );
    }
    return place(
        [-6, -4.2, -1, 1.4, 5]
            .map((tree, index) => `<path d="M${tree} ${-3.5 - 2 * of("tree", index)} L${tree + 1.2} 4 H${tree - 1.2} Z"/>`)
            .join(""),
    );
}

function titleLines(title) {
    const lines = [];
    for (const word of title.split(" ")) {
        const last = lines.at(-1);
        if (last && `${last} ${word}`.length <= 11) lines[lines.length - 1] = `${last} ${word}`;
        else lines.push(word);
    }
    return lines;
}

const svg = (width, height, content) =>
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${content}</svg>`;
const round = (number) => Math.round(number * 100) / 100;
const safe = (text) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
