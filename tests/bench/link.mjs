// Showing a moving picture at 1080p on a viewer, beside a bare pipeline, and what the link costs while nobody watches.
import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as wait } from "node:timers/promises";

import { WebSocketServer } from "ws";

import { openDesk, until } from "../driver.mjs";
import { pictureOf, startBrowser, startHost } from "../link/watching.mjs";
import { readCard, showCard } from "../share/card.mjs";

export const needs = ["bare_link"];

const SECONDS = 4;
const ROUNDS = 3;

const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];
const memory = (pid) => Number(readFileSync(`/proc/${pid}/status`, "utf8").match(/VmRSS:\s*(\d+)/)[1]) / 1024;
function busy(pid) {
    const facts = readFileSync(`/proc/${pid}/stat`, "utf8")
        .replace(/^.*\) /, "")
        .split(" ");
    return (Number(facts[11]) + Number(facts[12])) * 10;
}

export async function measure() {
    const desk = await openDesk({ size: "1920x1120", sound: true });
    const host = await startHost(desk);
    const browser = await startBrowser(desk);
    try {
        const { main, pexlo } = host;
        const rows = [];
        const row = (name, value, unit, limit, note) => rows.push({ name: `link: ${name}`, value, unit, limit, note });
        const megabytes = (...values) => `${values.map(Math.round).join(" and ")} MB`;

        await main.invoke("link_set_enabled", { on: false });
        await host.signIn();
        await main.see("Here is what we found");
        await wait(2000);
        const off = memory(pexlo.pid);
        await main.invoke("link_set_enabled", { on: true });
        await host.listening();
        await host.status(({ encoder }) => encoder);
        const on = memory(pexlo.pid);
        row("memory while listening", on / off, "× switched off", "1.02", megabytes(on, off));

        const page = await browser.newPage();
        async function watch(title, size) {
            await main.invoke("link_set_source", { kind: "window", app: "card", title });
            await page.goto(`${host.service.origin}/watch`);
            await until(async () => (await pictureOf(page)).size === size, "the picture");
        }
        async function stop() {
            await main.invoke("link_disconnect");
            await host.status(({ viewer }) => !viewer);
        }

        await showCard(desk, "Small", { motion: "still" });
        const after = [];
        while (after.length < 50) {
            await watch("Small", "480x320");
            await stop();
            after.push(memory(pexlo.pid));
        }
        row("memory after 50 sessions", after[49] / after[0], "× after one", "1.05", megabytes(after[49], after[0]));

        await showCard(desk, "Moving", { size: [1920, 1080], motion: "busy" });
        const [own, bare] = [[], []];
        while (own.length < ROUNDS) {
            await watch("Moving", "1920x1080");
            const encoder = Number(await desk.run("pgrep", ["-P", String(pexlo.pid), "-f", "pipe:0"]));
            own.push(await observe(page, [pexlo.pid, encoder]));
            await stop();
            bare.push(await observeBare(desk, browser, host.service));
        }
        for (const [name, key, limit] of [
            ["processor time", "busy", "1.2"],
            ["delay from screen to viewer", "delay", "1.3"],
        ]) {
            const of = (rounds, key) => median(rounds.map((round) => round[key]));
            const facts = (rounds) => `${of(rounds, key).toFixed(1)} ms each of ${Math.round(of(rounds, "rate"))} a second`;
            row(name, of(own, key) / of(bare, key), "× a bare pipeline's", limit, `${facts(own)}; ${facts(bare)}`);
        }
        return rows;
    } finally {
        await browser.close();
        await host.stop();
        await desk.close();
    }
}

// What a picture that reaches the viewer costs these processes, and how old the picture is that it shows.
async function observe(page, pids) {
    const counts = async () => ({
        pictures: await page.evaluate(() => document.querySelector("video").getVideoPlaybackQuality().totalVideoFrames),
        busy: pids.map(busy).reduce((sum, one) => sum + one),
    });
    await wait(2000);
    const first = await counts();
    await wait(SECONDS * 1000);
    const last = await counts();
    const delays = [];
    while (delays.length < 21) {
        const { pixels, at } = await pictureOf(page);
        delays.push(at - readCard(pixels, 96, 64, at).time);
        await wait(50);
    }
    const pictures = last.pictures - first.pictures;
    return { busy: (last.busy - first.busy) / pictures, rate: pictures / SECONDS, delay: median(delays) };
}

// ffmpeg captures and encodes, bare_link.cpp sends, and the same page watches, led to another port.
async function observeBare(desk, browser, service) {
    const program = join(dirname(process.env.PEXLO_PROGRAM), "tests/bench/bare_link");
    const sender = desk.spawn(program, [], { stdio: ["pipe", "pipe", "inherit", "pipe"] });
    const server = new WebSocketServer({ host: "127.0.0.1", port: 0 }).on("connection", (socket) => {
        createInterface(sender.stdout).on("line", (line) => {
            const [, type, text] = line.match(/(\w+) (.*)/);
            const rest = type === "offer" ? { sdp: atob(text) } : { candidate: text, sdpMLineIndex: 0 };
            socket.send(JSON.stringify({ type, ...rest }));
        });
        socket.on("message", (text) => {
            const { type, sdp } = JSON.parse(text);
            if (type === "answer") sender.stdin.write(`${btoa(sdp)}\n`);
        });
    });
    const page = await browser.newPage();
    let encoder;
    try {
        await page.evaluateOnNewDocument((port) => {
            globalThis.WebSocket = WebSocket.bind(null, `ws://127.0.0.1:${port}/`, []);
        }, server.address().port);
        await page.goto(`${service.origin}/watch`);
        await until(() => page.evaluate(() => viewer.connection.connectionState === "connected"), "the bare connection");
        const line = `-f x11grab -probesize 32 -framerate 60 -video_size 1920x1080 -i ${desk.display}+0,20 -fps_mode vfr
            -pix_fmt nv12 -c:v libx264 -preset ultrafast -tune zerolatency -b:v 12M -maxrate 12M -bufsize 3M -g 60
            -f flv -flvflags no_duration_filesize -flush_packets 1 pipe:1`;
        encoder = desk.spawn("ffmpeg", line.split(/\s+/), { stdio: ["ignore", sender.stdio[3], "ignore"] });
        await until(async () => (await pictureOf(page)).size === "1920x1080", "the bare picture");
        return await observe(page, [sender.pid, encoder.pid]);
    } finally {
        encoder?.kill("SIGKILL");
        sender.stdin.end();
        await page.close();
        server.close();
    }
}
