// Starts Pexlo for somebody who wants to try it: with a service of its own, friends who play, and a sample PC full
// of games. Everything that it keeps lies in .run/, so that the next start goes on where this one ended; remove
// that folder to begin anew. With an address, the program uses that service and this PC's own games instead.
//
//     node scripts/run.mjs [https://…]

import { spawn } from "node:child_process";
import { existsSync, mkdirSync, renameSync } from "node:fs";
import { createServer } from "node:net";
import { fileURLToPath } from "node:url";

import { trustSettings } from "../service/downloads/keys.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const kept = `${root}.run`;
const program = `${root}build/pexlo`;
const origin = process.argv[2];
const ends = [];
// Ctrl-C reaches every process of the terminal at once; what Pexlo needs to end cleanly must outlive it.
const detached = true;

mkdirSync(kept, { recursive: true });
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, () => finish(0));

const env = { ...process.env };
if (origin) {
    env.PEXLO_SERVICE = origin;
} else {
    const service = await ownService();
    Object.assign(env, {
        PEXLO_SERVICE: service.origin,
        ...trustSettings(service.ca),
        PEXLO_PC: await samplePc(),
        PEXLO_AUTOSTART: `${kept}/autostart`,
        XDG_DATA_HOME: `${kept}/data`,
    });
    console.log(
        `Type the code that the window shows here: ${service.link}\n` +
            "Your browser does not know this service's certificate and asks once whether you trust it.\n" +
            "Umbra Kart League is a game that talks to Pexlo: play it.\n" +
            'A friend speaks to you: node service/say.mjs kora "Ready?"',
    );
}
if (!env.DISPLAY && !env.WAYLAND_DISPLAY) env.DISPLAY = await ownDisplay();

const pexlo = spawn(program, [], { env, stdio: "inherit" });
pexlo.on("exit", (code) => finish(code ?? 1));
ends.push(() => endOf(pexlo));

// Always at the same port where that is free: the pictures that Pexlo remembers have it in their addresses.
async function ownService() {
    const free = await new Promise((resolve) => {
        const probe = createServer()
            .on("error", () => resolve(false))
            .listen(8443, "127.0.0.1", () => probe.close(() => resolve(true)));
    });
    const server = spawn(
        process.execPath,
        [`${root}service/main.mjs`, "--port", free ? "8443" : "0", "--data", `${kept}/service`],
        { stdio: ["ignore", "pipe", "inherit"], detached },
    );
    ends.push(() => endOf(server));
    return new Promise((resolve, reject) => {
        server.stdout.once("data", (line) => resolve(JSON.parse(line)));
        server.on("exit", (code) => reject(new Error(`The service ended with ${code}.`)));
    });
}

async function samplePc() {
    const pc = `${kept}/pc`;
    if (!existsSync(pc)) await run(`${root}tests/pc/make.sh`, [pc]);
    return pc;
}

// Without a display, one that can be looked at: a picture of it every few seconds.
async function ownDisplay() {
    const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"], {
        stdio: ["ignore", "ignore", "ignore", "pipe"],
        detached,
    });
    const display = `:${await new Promise((resolve) => server.stdio[3].once("data", (text) => resolve(String(text).trim())))}`;
    const manager = spawn("openbox", [], { env: { ...process.env, DISPLAY: display }, stdio: "ignore", detached });
    ends.push(
        () => endOf(server),
        () => endOf(manager),
    );
    const picture = `${kept}/screen.png`;
    const timer = setInterval(async () => {
        await run("import", ["-display", display, "-window", "root", `${kept}/next.png`]).catch(() => {});
        if (existsSync(`${kept}/next.png`)) renameSync(`${kept}/next.png`, picture);
    }, 3000);
    ends.push(() => clearInterval(timer));
    console.log(
        `There is no display here, so Pexlo has one of its own (${display}).\n` +
            `A picture of it, new every 3 seconds: ${picture}`,
    );
    return display;
}

function run(file, args) {
    return new Promise((resolve, reject) => {
        spawn(file, args, { stdio: ["ignore", "ignore", "inherit"] })
            .on("error", reject)
            .on("exit", (code) => (code === 0 ? resolve() : reject(new Error(`${file} ended with ${code}`))));
    });
}

function endOf(child) {
    return new Promise((resolve) => {
        if (child.exitCode !== null || child.signalCode !== null) return resolve();
        child.on("exit", resolve);
        child.kill();
    });
}

let finishing = false;
async function finish(code) {
    if (finishing) return;
    finishing = true;
    for (const end of ends.splice(0).reverse()) await end();
    process.exit(code);
}
