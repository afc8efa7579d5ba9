// Showing a moving picture at 1080p on a viewer, and what the link costs while nobody watches.
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

import { openDesk, until } from "../driver.mjs";
import { pictureOf, startBrowser, startHost } from "../link/watching.mjs";
import { readCard, showCard } from "../share/card.mjs";

const SECONDS = 5;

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
        await watch("Moving", "1920x1080");
        await wait(2000);
        const encoder = Number(await desk.run("pgrep", ["-P", String(pexlo.pid), "-f", "pipe:0"]));
        const counts = async () => {
            const pictures = await page.evaluate(
                () => document.querySelector("video").getVideoPlaybackQuality().totalVideoFrames,
            );
            return { pictures, busy: busy(pexlo.pid) + busy(encoder) };
        };
        const first = await counts();
        await wait(SECONDS * 1000);
        const last = await counts();
        const delays = [];
        while (delays.length < 21) {
            const { pixels, at } = await pictureOf(page);
            delays.push(at - readCard(pixels, 96, 64, at).time);
        }
        await stop();
        const pictures = last.pictures - first.pictures;
        const note = `${Math.round(pictures / SECONDS)} pictures a second arrive`;
        row("processor time", (last.busy - first.busy) / pictures / (await bareEncoder(desk)), "× ffmpeg alone", "1.2", note);
        row("delay from screen to viewer, median", delays.sort((a, b) => a - b)[10], "ms");
        return rows;
    } finally {
        await browser.close();
        await host.stop();
        await desk.close();
    }
}

// Milliseconds for a picture that is captured and encoded, but sent nowhere.
async function bareEncoder(desk) {
    const input = `-f x11grab -framerate 60 -video_size 1920x1080 -i ${desk.display}+0,20 -t ${SECONDS} -fps_mode vfr`;
    const output = "-pix_fmt nv12 -c:v libx264 -preset ultrafast -tune zerolatency -b:v 12M -maxrate 12M -bufsize 3M -g 60";
    const log = await desk.run("sh", ["-c", `ffmpeg -benchmark ${input} ${output} -f null - 2>&1`]);
    const [, user, system] = log.match(/utime=([\d.]+)s stime=([\d.]+)s/).map(Number);
    return ((user + system) * 1000) / Number([...log.matchAll(/frame= *(\d+)/g)].at(-1)[1]);
}
