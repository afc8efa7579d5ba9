// What a process and all below it take of the PC.

import { readdirSync, readFileSync, readlinkSync } from "node:fs";

// A process or a thread may end while it is looked at: it then has nothing.
function orNothing(look, nothing) {
    try {
        return look();
    } catch {
        return nothing;
    }
}
const read = (file) => orNothing(() => readFileSync(`/proc/${file}`, "utf8"), "");
const list = (folder) => orNothing(() => readdirSync(`/proc/${folder}`), []);
const field = (text, name) => Number(text.match(new RegExp(`^${name}:\\s+(\\d+)`, "m"))?.[1] ?? 0);
const sum = (values) => values.reduce((all, value) => all + value, 0);

export function familyOf(pid) {
    const children = list(`${pid}/task`).flatMap((task) => read(`${pid}/task/${task}/children`).match(/\d+/g) ?? []);
    return [pid, ...children.map(Number).flatMap(familyOf)];
}

/** In milliseconds, with that of the children that have ended. */
export function processorTime(pid) {
    const ticks = (member) =>
        read(`${member}/stat`)
            .replace(/^.*\) /, "")
            .split(" ")
            .slice(11, 15);
    return sum(familyOf(pid).flatMap(ticks).map(Number)) * 10;
}

/**
 * In megabytes. What the processes share counts once; a library counts with the most that one of them has in memory, so
 * the figure does not fall when some other program uses it too.
 */
export function memoryOf(pid) {
    let own = 0;
    const files = new Map();
    for (const member of familyOf(pid)) {
        const totals = read(`${member}/smaps_rollup`);
        own += field(totals, "Pss_Anon") + field(totals, "Pss_Shmem") + field(totals, "SwapPss");
        const here = new Map();
        for (const area of read(`${member}/smaps`).split(/\n(?=[\da-f]+-[\da-f]+ )/)) {
            const [, file] = area.match(/^\S+ ...p \S+ \S+ \d+ +(\/.*)/) ?? [];
            if (file) here.set(file, (here.get(file) ?? 0) + field(area, "Rss") - field(area, "Anonymous"));
        }
        for (const [file, size] of here) files.set(file, Math.max(size, files.get(file) ?? 0));
    }
    return (own + sum([...files.values()])) / 1024;
}

/** What each one leads to. */
export const descriptorsOf = (pid) =>
    familyOf(pid).flatMap((member) =>
        list(`${member}/fd`).map((number) => orNothing(() => readlinkSync(`/proc/${member}/fd/${number}`), "")),
    );

/** Each with its name, and how often it has gone to sleep and so been woken. */
export const threadsOf = (pid) =>
    familyOf(pid).flatMap((member) =>
        list(`${member}/task`).map((id) => {
            const status = read(`${member}/task/${id}/status`);
            return { id, name: status.match(/^Name:\s(.*)/)?.[1], wakeUps: field(status, "voluntary_ctxt_switches") };
        }),
    );
