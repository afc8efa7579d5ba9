// What the program costs beside the engine that draws its pages, and what it does when nobody wants anything.
import { readdirSync, readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

import { start } from "../driver.mjs";

export async function measure() {
    const [own, bare] = [await start(), await start({ program: process.env.PEXLO_BARE_WINDOW })];
    try {
        await (await own.window("main")).page.waitForNetworkIdle();
        await bare.anyPage();
        await wait(15_000); // what a start leaves to do
        const before = processorTime(own.pid);
        await wait(20_000);
        const busy = (processorTime(own.pid) - before) / 20;
        return [
            { name: "memory beside a bare window's", value: resident(own.pid) - resident(bare.pid), unit: "MB", limit: "40 MB" },
            { name: "processor time when nothing happens", value: busy, unit: "ms a second", limit: "1 ms" },
        ];
    } finally {
        await own.stop();
        await bare.kill();
    }
}

// Of the native process alone: the engine has others for the pages.
function resident(pid) {
    const [, kilobytes] = readFileSync(`/proc/${pid}/status`, "utf8").match(/^VmRSS:\s+(\d+)/m);
    return kilobytes / 1024;
}

// Milliseconds that a process and those below it have used.
export function processorTime(pid) {
    const processes = readdirSync("/proc")
        .filter((name) => /^\d+$/.test(name))
        .flatMap((name) => {
            try {
                const facts = readFileSync(`/proc/${name}/stat`, "utf8")
                    .replace(/^.*\) /, "")
                    .split(" ");
                return [{ pid: Number(name), parent: Number(facts[1]), ticks: Number(facts[11]) + Number(facts[12]) }];
            } catch {
                return []; // it has just ended
            }
        });
    const of = (pid) =>
        processes
            .filter(({ parent }) => parent === pid)
            .reduce((sum, child) => sum + of(child.pid), processes.find((process) => process.pid === pid)?.ticks ?? 0);
    return of(pid) * 10;
}
