// The demonstration's pictures: every game is a scene in its own colours, every person a small portrait.

import { fnv1a, seededRandom } from "@/text/random";
import { lettering } from "./lettering";

export type Scene = "peaks" | "city" | "orbit" | "sea" | "forest" | "road" | "spire" | "dunes" | "deep" | "works" | "shapes";

export interface Poster {
    title: string;
    scene: Scene;
    /** Sky above, sky at the horizon, the light, the land. */
    colours: [string, string, string, string];
}

export function coverOf(poster: Poster) {
    const [width, height] = [400, 600];
    const light = poster.colours[2];
    const weight = 1.6 + (fnv1a(poster.title) % 3) * 0.75;
    const title = lettering(poster.title, { x: 36, width: 328, colour: "#fff", weight, bottom: 556 });
    return picture(width, height, [
        sceneOf(poster, width, height, 0.5),
        `<linearGradient id="t" x2="0" y2="1"><stop stop-color="#000" stop-opacity="0"/><stop offset="1" stop-color="#000" stop-opacity=".82"/></linearGradient>`,
        `<rect y="300" width="400" height="300" fill="url(#t)"/>`,
        `<rect x="36" y="572" width="46" height="5" fill="${light}"/>`,
        title,
    ]);
}

export function heroOf(poster: Poster, turn = 0) {
    return picture(1600, 700, [sceneOf({ ...poster, title: poster.title + (turn || "") }, 1600, 700, 0.72 - turn * 0.13)]);
}

function sceneOf({ title, scene, colours }: Poster, width: number, height: number, focus: number) {
    const [high, low, light, land] = colours;
    const draw = seededRandom(fnv1a(title));
    const sky =
        `<linearGradient id="s" x2="0" y2="1"><stop stop-color="${high}"/><stop offset=".78" stop-color="${low}"/></linearGradient>` +
        `<radialGradient id="g"><stop stop-color="${light}" stop-opacity=".75"/><stop offset="1" stop-color="${light}" stop-opacity="0"/></radialGradient>` +
        `<rect width="${width}" height="${height}" fill="url(#s)"/>`;
    return sky + SCENES[scene]({ width, height, focus: focus * width, draw, light, land, low });
}

interface Canvas {
    width: number;
    height: number;
    /** Where the eye should go. */
    focus: number;
    draw: () => number;
    light: string;
    land: string;
    low: string;
}

const SCENES: Record<Scene, (canvas: Canvas) => string> = {
    peaks: (c) =>
        stars(c, 40) +
        sun(c, 0.3, 0.13) +
        [0.46, 0.56, 0.68, 0.82].map((at, i) => ridge(c, at, 0.2 - i * 0.035, 0.3 + i * 0.23, 9 + i * 2)).join(""),
    forest: (c) => stars(c, 60) + sun(c, 0.24, 0.1) + [0.5, 0.62, 0.76].map((at, i) => trees(c, at, 0.35 + i * 0.3, i)).join(""),
    city: (c) => stars(c, 25) + sun(c, 0.34, 0.17) + [0.4, 0.52, 0.66].map((at, i) => towers(c, at, 0.4 + i * 0.28, i)).join(""),
    orbit: (c) => {
        const [y, size] = [c.height * 0.38, Math.min(c.width, c.height) * 0.3];
        const ring = `<ellipse cx="${c.focus}" cy="${y}" rx="${size * 1.75}" ry="${size * 0.36}" fill="none" stroke="${c.light}" stroke-width="${size * 0.05}" transform="rotate(-18 ${c.focus} ${y})"`;
        return (
            stars(c, 130) +
            glow(c.focus, y, size * 2.1) +
            `${ring} opacity=".55"/>` +
            `<linearGradient id="p" x2=".9" y2="1"><stop stop-color="${c.light}"/><stop offset=".62" stop-color="${c.land}"/></linearGradient>` +
            `<circle cx="${c.focus}" cy="${y}" r="${size}" fill="url(#p)"/>` +
            `${ring} stroke-dasharray="${size * 2.9} 9999" opacity=".95"/>` +
            `<circle cx="${c.focus + size * 1.5}" cy="${y - size * 1.05}" r="${size * 0.13}" fill="${c.light}"/>`
        );
    },
    sea: (c) => {
        const waves = [0.56, 0.64, 0.73, 0.84].map((at, i) => wave(c, at, 0.25 + i * 0.24));
        const s = c.height * 0.012;
        const boat = `<g transform="translate(${c.focus - 9 * s} ${c.height * 0.56 - 15 * s}) scale(${s})" fill="#0b0d10"><path d="M0 14h18l-3 5H3z"/><path d="M8.4 0v13H1z" fill="#f4efe4"/><path d="M9.6 2.5V13h6z" fill="#f4efe4" opacity=".75"/></g>`;
        return stars(c, 20) + sun(c, 0.42, 0.15) + waves[0] + boat + waves.slice(1).join("");
    },
    dunes: (c) => sun(c, 0.3, 0.12) + mesa(c) + [0.56, 0.68, 0.8].map((at, i) => wave(c, at, 0.35 + i * 0.28, 2.2)).join(""),
    road: (c) => {
        const [y, size] = [c.height * 0.5, Math.min(c.width, c.height) * 0.24];
        const stripes = [0.1, 0.35, 0.56, 0.74].map(
            (at, i) =>
                `<rect x="${c.focus - size}" y="${y - size + size * (0.9 + at)}" width="${size * 2}" height="${3 + i * 3}" fill="${c.low}"/>`,
        );
        const lines = Array.from({ length: 17 }, (_, i) => `M${c.focus} ${y}L${c.focus + (i - 8) * c.width * 0.22} ${c.height}`);
        const rungs = Array.from({ length: 9 }, (_, i) => `M0 ${y + (c.height - y) * (i / 9) ** 2}H${c.width}`);
        return (
            stars(c, 50) +
            glow(c.focus, y - size * 0.3, size * 2.4) +
            `<circle cx="${c.focus}" cy="${y - size * 0.25}" r="${size}" fill="${c.light}"/>${stripes.join("")}` +
            ridge(c, 0.47, 0.07, 0.75, 14) +
            `<rect y="${y}" width="${c.width}" height="${c.height}" fill="${c.land}"/>` +
            `<path d="${lines.join("")}${rungs.join("")}" stroke="${c.light}" stroke-width="1.6" opacity=".6"/>` +
            `<path d="M${c.focus - 5} ${y}L${c.focus - c.width * 0.24} ${c.height}H${c.focus + c.width * 0.24}L${c.focus + 5} ${y}Z" fill="#08090c"/>` +
            `<path d="M${c.focus} ${y + 6}V${c.height}" stroke="${c.light}" stroke-width="5" stroke-dasharray="26 30"/>`
        );
    },
    spire: (c) => {
        const s = c.height / 600;
        const tower =
            "M-34 600V250L-22 236V190L-10 176L0 60L10 176L22 190V236L34 250V600ZM-92 600V350L-80 338L-72 262L-64 338L-52 350V600ZM52 600V350L64 338L72 262L80 338L92 350V600ZM-150 600V430L-130 410L-110 430V600ZM110 600V430L130 410L150 430V600Z";
        const lights = "M0 205l6 9v22h-12v-22zM0 290l8 11v30h-16v-30zM-72 372l5 7v18h-10v-18zM72 372l5 7v18h-10v-18z";
        return (
            stars(c, 50) +
            sun(c, 0.33, 0.2) +
            ridge(c, 0.6, 0.14, 0.45, 10) +
            `<g transform="translate(${c.focus} 0) scale(${s})"><path d="${tower}" fill="${shade(c, 0.92)}"/><path d="${lights}" fill="${c.light}"/></g>` +
            ridge(c, 0.82, 0.08, 1, 12)
        );
    },
    deep: (c) => {
        const rays = Array.from({ length: 6 }, () => {
            const [x, spread] = [c.focus + (c.draw() - 0.5) * c.width * 0.9, 14 + c.draw() * 50];
            return `<path d="M${x} -20L${x - spread * 3} ${c.height}H${x + spread}Z" fill="${c.light}" opacity=".09"/>`;
        });
        const bubbles = Array.from(
            { length: 34 },
            () =>
                `<circle cx="${c.draw() * c.width}" cy="${c.draw() * c.height * 0.8}" r="${1 + c.draw() * 5}" fill="${c.light}" opacity="${0.15 + c.draw() * 0.4}"/>`,
        );
        const s = c.height / 420;
        const boat = `<g transform="translate(${c.focus - 92 * s} ${c.height * 0.36}) scale(${s})"><path d="M10 44C10 22 40 20 70 20V4h34v16c44 0 76 6 76 24s-32 26-84 26S10 66 10 44ZM0 22l14 16v14L0 68Z" fill="${shade(c, 0.95)}"/><circle cx="120" cy="44" r="7" fill="${c.light}"/><circle cx="146" cy="44" r="7" fill="${c.light}"/><path d="M182 40l190-46v104Z" fill="${c.light}" opacity=".16"/></g>`;
        return (
            glow(c.focus, 0, c.height * 0.75) +
            rays.join("") +
            boat +
            bubbles.join("") +
            ridge(c, 0.78, 0.16, 0.8, 12) +
            ridge(c, 0.9, 0.1, 1, 16)
        );
    },
    works: (c) => {
        const unit = Math.min(c.width, c.height) / 9;
        const wheels = [
            [0, 0.34, 2.3, 14],
            [-2.9, 0.6, 1.5, 10],
            [2.7, 0.58, 1.7, 12],
            [3.6, 0.18, 1, 8],
            [-3.2, 0.2, 1.1, 9],
        ].map(([x, y, radius, teeth], i) =>
            wheel(c.focus + x! * unit, y! * c.height, radius! * unit, teeth!, i === 0 ? c.light : shade(c, 0.45 + i * 0.1)),
        );
        return glow(c.focus, c.height * 0.34, unit * 5) + wheels.reverse().join("") + towers(c, 0.74, 0.95, 3);
    },
    shapes: (c) => {
        const unit = Math.min(c.width, c.height) / 4;
        const cells = Array.from({ length: Math.ceil(c.width / unit) * Math.ceil(c.height / unit) }, (_, i) => {
            const [x, y] = [(i % Math.ceil(c.width / unit)) * unit, Math.floor(i / Math.ceil(c.width / unit)) * unit];
            const colour = [c.light, c.land, shade(c, 0.5), "#f4efe4", c.low][Math.floor(c.draw() * 5)];
            const kind = Math.floor(c.draw() * 5);
            const forms = [
                `<circle cx="${unit / 2}" cy="${unit / 2}" r="${unit * 0.4}"/>`,
                `<path d="M0 0A${unit} ${unit} 0 0 1 ${unit} ${unit}H0Z"/>`,
                `<path d="M0 ${unit}L${unit} 0V${unit}Z"/>`,
                `<path d="M0 ${unit / 2}A${unit / 2} ${unit / 2} 0 0 1 ${unit} ${unit / 2}Z"/>`,
                `<path d="M0 0H${unit}V${unit * 0.22}H0ZM0 ${unit * 0.39}H${unit}V${unit * 0.61}H0ZM0 ${unit * 0.78}H${unit}V${unit}H0Z"/>`,
            ];
            return `<g transform="translate(${x} ${y})" fill="${colour}">${forms[kind]}</g>`;
        });
        return cells.join("");
    },
};

function stars({ width, height, draw }: Canvas, many: number) {
    const points = Array.from(
        { length: Math.round((many * width) / 400) },
        () => `M${round(draw() * width)} ${round(draw() * height * 0.6)}h.1`,
    );
    return `<path d="${points.join("")}" stroke="#fff" stroke-width="1.8" stroke-linecap="round" opacity=".5"/>`;
}

function glow(x: number, y: number, size: number) {
    return `<circle cx="${round(x)}" cy="${round(y)}" r="${round(size)}" fill="url(#g)"/>`;
}

function sun({ width, height, focus, light }: Canvas, at: number, share: number) {
    const size = Math.min(width, height) * share;
    return `${glow(focus, height * at, size * 3.4)}<circle cx="${focus}" cy="${height * at}" r="${size}" fill="${light}"/>`;
}

/** The land's colour as it looks from afar (0) or near (1). */
function shade({ low, land }: Canvas, near: number) {
    const channel = (colour: string, at: number) => Number.parseInt(colour.slice(at, at + 2), 16);
    return `rgb(${[1, 3, 5].map((at) => Math.round(channel(low, at) + (channel(land, at) - channel(low, at)) * near)).join(" ")})`;
}

function ridge(c: Canvas, at: number, rise: number, near: number, peaks: number) {
    const count = Math.round((peaks * c.width) / 400);
    const points = Array.from({ length: count * 2 + 1 }, (_, i) => {
        const up = i % 2 ? 0.45 + c.draw() * 0.55 : c.draw() * 0.3;
        return `L${round((i / (count * 2)) * c.width)} ${round(c.height * (at + rise * 0.5 - up * rise))}`;
    });
    return `<path d="M0 ${c.height}${points.join("")}L${c.width} ${c.height}Z" fill="${shade(c, near)}"/>`;
}

function wave(c: Canvas, at: number, near: number, swell = 1) {
    const steps = Math.ceil(c.width / 100);
    const rise = c.height * 0.018 * swell;
    const start = c.draw() * 6;
    const points = Array.from(
        { length: steps * 4 + 1 },
        (_, i) => `L${i * 25} ${round(c.height * at + Math.sin(start + i * 0.42) * rise + Math.sin(i * 0.17 + at * 9) * rise)}`,
    );
    return `<path d="M0 ${c.height}${points.join("")}L${c.width} ${c.height}Z" fill="${shade(c, near)}"/>`;
}

function mesa(c: Canvas) {
    const y = c.height * 0.56;
    const rocks = [-0.42, -0.08, 0.3].map((x, i) => {
        const [left, size, rise] = [c.focus + x * 420, 60 + c.draw() * 90, c.height * (0.1 + c.draw() * 0.12)];
        return `<path d="M${left - 16} ${y + 30}L${left} ${y - rise}H${left + size}L${left + size + 22} ${y + 30}Z" fill="${shade(c, 0.25 + i * 0.12)}"/>`;
    });
    return rocks.join("");
}

function trees(c: Canvas, at: number, near: number, row: number) {
    const size = c.height * (0.13 + row * 0.06);
    const count = Math.ceil(c.width / (size * 0.3));
    const drawn = Array.from({ length: count + 1 }, (_, i) => {
        const [x, tall] = [i * size * 0.3 + (c.draw() - 0.5) * size * 0.2, size * (0.65 + c.draw() * 0.6)];
        const foot = c.height * at + size * 0.35;
        const half = Math.max(tall * 0.2, size * 0.26); // no hole between two small ones
        return `M${round(x - half)} ${round(foot)}L${round(x)} ${round(foot - tall)}L${round(x + half)} ${round(foot)}Z`;
    });
    return `<path d="${drawn.join("")}M0 ${round(c.height * at + size * 0.34)}H${c.width}V${c.height}H0Z" fill="${shade(c, near)}"/>`;
}

function towers(c: Canvas, at: number, near: number, row: number) {
    const unit = 26 + row * 12;
    let [houses, windows] = ["", ""];
    for (let x = -10; x < c.width;) {
        const [wide, top] = [unit * (0.7 + c.draw() * 0.9), c.height * (at + (c.draw() - 0.5) * 0.22)];
        houses += `M${round(x)} ${c.height}V${round(top)}H${round(x + wide)}V${c.height}Z`;
        for (let y = top + 9; y < c.height * (at + 0.3); y += 13) {
            for (let lit = x + 6; lit < x + wide - 6; lit += 9)
                if (c.draw() < 0.28) windows += `M${round(lit)} ${round(y)}h3.5v6h-3.5z`;
        }
        x += wide + 2;
    }
    return `<path d="${houses}" fill="${shade(c, near)}"/><path d="${windows}" fill="${c.light}" opacity="${0.35 + row * 0.18}"/>`;
}

function wheel(x: number, y: number, size: number, teeth: number, colour: string) {
    const points = Array.from({ length: teeth * 4 }, (_, i) => {
        const [angle, reach] = [(i / (teeth * 4)) * 2 * Math.PI, i % 4 < 2 ? size : size * 0.82];
        return `${round(x + Math.cos(angle) * reach)} ${round(y + Math.sin(angle) * reach)}`;
    });
    const hole = (r: number) => `M${x - r} ${y}a${r} ${r} 0 1 0 ${r * 2} 0a${r} ${r} 0 1 0 ${-r * 2} 0Z`;
    return `<path fill-rule="evenodd" d="M${points.join("L")}Z${hole(size * 0.5)}${hole(size * 0.2)}" fill="${colour}"/>`;
}

const SKIN = ["#f1c7a5", "#d99e73", "#a86f48", "#7a4b30", "#f6d7bd"];
const HAIR = ["#2b1d16", "#5a3522", "#c58a3d", "#1a1a22", "#8e2f3c", "#d9d2c5", "#3d5a80"];

export function portraitOf(name: string, long: boolean) {
    const draw = seededRandom(fnv1a(name));
    const pick = <T>(from: T[]) => from[Math.floor(draw() * from.length)]!;
    const [hue, skin, hair] = [Math.floor(draw() * 360), pick(SKIN), pick(HAIR)];
    return picture(96, 96, [
        `<linearGradient id="b" x2="1" y2="1"><stop stop-color="hsl(${hue} 55% 42%)"/><stop offset="1" stop-color="hsl(${(hue + 50) % 360} 55% 24%)"/></linearGradient>`,
        `<rect width="96" height="96" fill="url(#b)"/>`,
        long ? `<path d="M23 46c0-34 50-34 50 0v34H23z" fill="${hair}"/>` : "",
        `<path d="M8 100c0-24 16-31 40-31s40 7 40 31z" fill="hsl(${(hue + 170) % 360} 35% 32%)"/>`,
        `<path d="M40 56h16v16c0 8-16 8-16 0z" fill="${skin}"/><ellipse cx="48" cy="45" rx="17" ry="20" fill="${skin}"/>`,
        `<path d="M29 45c-3-31 41-31 38 0-3-9-8-13-14-14-9 5-18 4-24 14z" fill="${hair}"/>`,
    ]);
}

function picture(width: number, height: number, parts: string[]) {
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}" width="${width}" height="${height}" preserveAspectRatio="xMidYMid slice">${parts.join("")}</svg>`;
    return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

const round = (value: number) => Math.round(value * 10) / 10;
