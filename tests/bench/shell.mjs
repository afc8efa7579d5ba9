// What the program costs beside the engine that draws its pages, and what it does while somebody plays: signed in, with every
// add-on, the vault unlocked, the link host listening and the recorder off.

import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { startService } from "../../service/service.mjs";
import { startChatter } from "../chatters.mjs";
import { laySamplePc, openDesk, start, until } from "../driver.mjs";
import { memoryOf, processorTime, threadsOf } from "../usage.mjs";
import { master } from "../vault.mjs";
import { timeToCovers, timeToLibrary, timeToPaint } from "./window.mjs";

export const needs = ["bare_window"];

const settling = 25_000; // what a start leaves to do
const median = (values) => values.toSorted((a, b) => a - b)[values.length >> 1];

export async function measure() {
    const desk = await openDesk({ sound: true, keyring: true });
    const service = await startService();
    try {
        const own = { desk, service, pc: laySamplePc(join(desk.folder, "pc")), data: join(desk.folder, "home") };
        const bare = { desk, data: join(desk.folder, "bare"), program: process.env.PEXLO_BARE_WINDOW };
        const first = await startChatter(service, "mira", own);
        await equip(first.main).finally(first.stop);
        return [...(await startRows(own, bare)), ...(await runningRows(own, await bareMemory(bare)))];
    } finally {
        await service.stop();
        await desk.close();
    }
}

/** Gives a Pexlo that is signed in every add-on, and a vault. */
export async function equip(main) {
    for (const { id, installed } of await main.invoke("module_catalog"))
        if (!installed) await main.invoke("module_install", { id });
    await main.invoke("vault_create", { password: master });
    await main.invoke("vault_settings", { autoLockMinutes: 0 });
}

const beside = (name, own, bare, unit, limit) => ({
    name: `${name}, to a bare window's`,
    value: own / bare,
    unit: "times",
    limit: `${limit} times`,
    note: `${Math.round(own)} and ${Math.round(bare)} ${unit}`,
});

async function startRows(own, bare) {
    const measures = [() => timeToPaint(own), () => timeToLibrary(own), () => timeToCovers(own), () => timeToPaint(bare)];
    const times = measures.map(() => []);
    for (let turn = 0; turn < 9; turn++) for (const [i, measure] of measures.entries()) times[i].push(await measure());
    const [painted, readable, covered, barePainted] = times.map(median);
    return [
        beside("from start to the painted main window", painted, barePainted, "ms", 1.15),
        beside("from start to a library that can be read", readable, barePainted, "ms", 1.7),
        beside("from start to the covers in it", covered, barePainted, "ms", 1.6),
    ];
}

async function bareMemory(options) {
    const bare = await start(options);
    await bare.anyPage();
    await wait(settling);
    const memory = memoryOf(bare.pid);
    await bare.kill();
    return memory;
}

async function runningRows(options, bare) {
    const pexlo = await start(options);
    try {
        const main = await pexlo.window("main");
        await main.invoke("vault_unlock", { password: master });
        await until(async () => (await main.invoke("link_status")).running, "the link host");
        await wait(settling);
        const rows = [beside("memory of all processes", memoryOf(pexlo.pid), bare, "MB", 1.25)];

        const { key } = (await main.invoke("library_local")).find(({ name }) => name === "Glimmerhaul");
        // Closing the window locks the vault, so that is measured first.
        await main.invoke("window_control", { action: "minimize" });
        await main.invoke("play_game", { key });
        // It counts as played only while it is in front.
        const activate = ["search", "--onlyvisible", "--name", "^Glimmerhaul", "windowactivate", "--sync"];
        await until(
            () =>
                options.desk.run("xdotool", activate).then(
                    () => true,
                    () => false,
                ),
            "the game's window",
        );
        await until(async () => (await main.invoke("app_state")).playing, "the game");
        rows.push(...(await idleRows("minimized with the vault unlocked", pexlo, 2)));

        await main.invoke("window_control", { action: "close" }).catch(() => {}); // gone before it answers
        await until(async () => !(await pexlo.windows()).length, "the window to close");
        rows.push(...(await idleRows("in the tray", pexlo, 1.5)));
        return rows;
    } finally {
        await pexlo.stop();
    }
}

async function idleRows(state, { pid }, limit) {
    const seconds = 40;
    await wait(15_000);
    const [time, before] = [processorTime(pid), threadsOf(pid)];
    await wait(seconds * 1000);
    const busy = (processorTime(pid) - time) / seconds;
    const woken = threadsOf(pid)
        .map(({ id, name, wakeUps }) => ({ name, count: wakeUps - (before.find((one) => one.id === id)?.wakeUps ?? 0) }))
        .filter(({ count }) => count > 0)
        .sort((a, b) => b.count - a.count);
    return [
        { name: `${state}, while a game runs`, value: busy, unit: "ms a second", limit: `${limit} ms` },
        {
            name: "  wake-ups of all its threads",
            value: woken.reduce((all, { count }) => all + count, 0) / seconds,
            unit: "a second",
            note: `in ${seconds} s: ${woken.map(({ name, count }) => `${name} ${count}`).join(", ")}`,
        },
    ];
}
