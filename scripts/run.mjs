// Starts Pexlo for somebody who wants to try it: with a service of its own, friends who play, and a sample PC full
// of games. Everything that it keeps lies in .run/, so that the next start goes on where this one ended; remove
// that folder to begin anew. With an address, the program uses that service and this PC's own games instead.
//
//     node scripts/run.mjs [--pcs 2 | https://…]

import { execFile, spawn } from "node:child_process";
import { appendFileSync, existsSync, mkdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { get } from "node:https";
import { createServer } from "node:net";
import { createInterface } from "node:readline";
import { setTimeout as pause } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { parseArgs, promisify } from "node:util";

import { trustSettings } from "../service/downloads/keys.mjs";
import { noticeFile } from "../service/server/notice.mjs";

const root = fileURLToPath(new URL("..", import.meta.url));
const kept = `${root}.run`;
const program = `${root}build/pexlo`;
const chatter = `${kept}/engine.log`;
const { values, positionals } = parseArgs({ allowPositionals: true, options: { pcs: { type: "string", default: "1" } } });
const [origin] = positionals;
const ends = [];
// Ctrl-C reaches every process of the terminal at once; what Pexlo needs to end cleanly must outlive it.
const detached = true;
let finishing = false;

mkdirSync(kept, { recursive: true });
rmSync(chatter, { force: true });
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => finish(0));
process.on("uncaughtException", (fault) => {
    if (!finishing) console.error(fault); // else only what it was waiting for has ended
    finish(1);
});
for (const output of [process.stdout, process.stderr]) output.on("error", () => {}); // its terminal was closed

const env = { ...process.env };
if (!env.DISPLAY && !env.WAYLAND_DISPLAY) env.DISPLAY = await ownDisplay();
const running = [];
if (origin) {
    running.push(startPexlo({ PEXLO_SERVICE: origin }));
} else {
    const service = await ownService();
    const served = { PEXLO_SERVICE: service.origin, ...trustSettings(service.ca) };
    running.push(startPexlo({ ...served, ...(await samplePc(kept)) }));
    if (Number(values.pcs) > 1) {
        running.push(startPexlo({ ...served, ...(await samplePc(`${kept}/second`)), PEXLO_LINK_ADDRESS: "127.0.0.1:0" }));
        const [first, second] = (await putSideBySide(running)) ? ["left", "right"] : ["first", "second"];
        console.log(
            `The ${first} window is Mira's: if it shows a code, type it at ${service.link}\n` +
                `The ${second} one is Kora's: type its code at ${service.link}?as=kora and call yourself.`,
        );
    } else {
        console.log(`If the window shows a code, type it at ${service.link} and you are Mira.`);
    }
    console.log(
        "Your browser does not know this service's certificate and asks whether you trust it.\n" +
            'A friend writes to you: node service/say.mjs kora "Ready?"',
    );
}
console.log("Ctrl-C ends it all. What the page's engine has to say is in .run/engine.log.");
await finish(Math.max(...(await Promise.all(running.map(({ ended }) => ended)))));

// Pexlo's own lines begin with the time; the rest is its libraries'.
function startPexlo(settings) {
    const pexlo = spawn(program, [], { env: { ...env, ...settings }, stdio: ["ignore", "pipe", "pipe"] });
    for (const input of [pexlo.stdout, pexlo.stderr])
        createInterface({ input }).on("line", (line) =>
            /^\d{4}-\d\d-\d\dT/.test(line) ? console.error(line) : appendFileSync(chatter, `${line}\n`),
        );
    ends.push(() => endOf(pexlo));
    const ended = new Promise((resolve) =>
        pexlo.on("exit", (code, signal) => {
            if (signal && !finishing) console.error(`Pexlo crashed (${signal}). README.md tells how to look at it.`);
            resolve(code ?? 1);
        }),
    );
    return { pid: pexlo.pid, ended };
}

// Each Pexlo centres its window, so that the second one would hide the first. False where windows cannot be moved.
async function putSideBySide([first, second]) {
    const right = await windowOf(second);
    const left = await windowOf(first, right);
    if (!left || !right) return false;
    const screen = Number((await askDesktop("getdisplaygeometry"))[0]);
    const width = Math.min(1180, Math.max(900, Math.floor(screen / 2)));
    const middle = Math.max(Math.floor(screen / 2), width);
    const place = (window, x) => ["windowsize", window, width, 760, "windowmove", window, x, "y"];
    await askDesktop(...place(right, Math.min(middle, screen - width)), ...place(left, middle - width), "windowactivate", left);
    return true;
}

async function windowOf({ pid, ended }, other) {
    // One that runs in another terminal already is only shown, and this one ends.
    let owner = ["--pid", pid];
    ended.then(() => (owner = []));
    for (const end = Date.now() + 20_000; Date.now() < end; await pause(200)) {
        const windows = await askDesktop("search", "--all", "--onlyvisible", ...owner, "--name", "^Pexlo$");
        // Its first one: a card that asks for a rating is called Pexlo as well.
        const window = windows.sort((a, b) => a - b).find((window) => window !== other);
        if (window) return window;
    }
    return null;
}

// Nothing when it fails, as it does when a window goes while it looks.
function askDesktop(...question) {
    return promisify(execFile)("xdotool", question.map(String), { env, timeout: 5000 }).then(
        ({ stdout }) => stdout.split(/\s+/).filter(Boolean),
        () => [],
    );
}

// Always at the same port where that is free: it belongs to the address that Pexlo is signed in at.
async function ownService() {
    // In another terminal `make run` has one for the same people already.
    const there = existsSync(noticeFile) && JSON.parse(readFileSync(noticeFile, "utf8"));
    if (there && there.ca === `${kept}/service/ca.pem` && (await answers(there))) return there;
    // The first one comes first again, whoever had it once.
    const ports = `${kept}/ports`;
    const earlier = existsSync(ports) ? readFileSync(ports, "utf8").trim().split("\n") : [];
    const wanted = earlier.length ? earlier : ["8443"];
    const port = wanted[(await Promise.all(wanted.map(isFree))).indexOf(true)] ?? "0";
    const server = spawn(process.execPath, [`${root}service/main.mjs`, "--port", port, "--data", `${kept}/service`], {
        stdio: ["ignore", "pipe", "inherit"],
        detached,
    });
    ends.push(() => endOf(server));
    return new Promise((resolve, reject) => {
        server.stdout.once("data", (line) => {
            const service = JSON.parse(line);
            const { port } = new URL(service.origin);
            if (!earlier.includes(port)) appendFileSync(ports, `${port}\n`);
            resolve(service);
        });
        server.on("exit", (code) => reject(new Error(`The service ended with ${code}.`)));
    });
}

function isFree(port) {
    return new Promise((resolve) => {
        const probe = createServer()
            .on("error", () => resolve(false))
            .listen(port, "127.0.0.1", () => probe.close(() => resolve(true)));
    });
}

// Word of a service outlasts one that was killed, and a service outlasts the folder with its certificate.
function answers({ link, ca }) {
    return new Promise((resolve) => {
        if (!existsSync(ca)) return resolve(false);
        const question = { ca: readFileSync(ca), signal: AbortSignal.timeout(5000) };
        get(link, question, (answer) => resolve(answer.resume().statusCode === 200)).on("error", () => resolve(false));
    });
}

// The settings of a PC that lies in that folder.
async function samplePc(folder) {
    const pc = `${folder}/pc`;
    // What is written last: the first start may have been ended meanwhile.
    if (!existsSync(`${pc}/user.reg`)) await run(`${root}tests/pc/make.sh`, [pc]);
    return { PEXLO_PC: pc, PEXLO_AUTOSTART: `${folder}/autostart`, XDG_DATA_HOME: `${folder}/data` };
}

// Without a display, one that can be looked at: a picture of it every few seconds.
async function ownDisplay() {
    const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1600x1000x24", "-nolisten", "tcp"], {
        stdio: ["ignore", "ignore", "ignore", "pipe"],
        detached,
    });
    ends.push(() => endOf(server));
    const display = `:${await new Promise((resolve) => server.stdio[3].once("data", (text) => resolve(String(text).trim())))}`;
    const manager = spawn("openbox", [], { env: { ...process.env, DISPLAY: display }, stdio: "ignore", detached });
    ends.push(() => endOf(manager));
    const picture = `${kept}/screen.png`;
    const timer = setInterval(async () => {
        await run("import", ["-display", display, "-window", "root", `${kept}/next.png`], "ignore").catch(() => {});
        if (existsSync(`${kept}/next.png`)) renameSync(`${kept}/next.png`, picture);
    }, 3000);
    ends.push(() => clearInterval(timer));
    console.log(
        `There is no display here, so Pexlo has one of its own (${display}).\n` +
            `A picture of it, new every 3 seconds: .run/screen.png`,
    );
    return display;
}

function run(file, args, errors = "inherit") {
    return new Promise((resolve, reject) => {
        spawn(file, args, { stdio: ["ignore", "ignore", errors] })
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

async function finish(code) {
    if (finishing) return;
    finishing = true;
    while (ends.length) await ends.pop()(); // also what has begun meanwhile
    process.exit(code);
}
