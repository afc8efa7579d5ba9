// An evening of chats, calls, clips and games on two PCs: does anything pile up? MINUTES says how long it is.

import { basename } from "node:path";
import { setTimeout as wait } from "node:timers/promises";

import { startService } from "../../service/service.mjs";
import { connect, seat } from "../callers.mjs";
import { until } from "../driver.mjs";
import { descriptorsOf, memoryOf, threadsOf } from "../usage.mjs";
import { equip } from "./shell.mjs";

export const onlyWhenAsked = true;

const minutes = Number(process.env.MINUTES || 60);
const stretch = Math.min(5, minutes / 2); // minutes from one look to the next

export async function measure() {
    const service = await startService();
    const people = [];
    try {
        for (const name of ["mira", "kora"]) people.push(await seat(service, name, { games: true }));
        for (const person of people) {
            await equip(person.main);
            person.hum(1500);
        }
        const looks = [];
        let [rounds, passed] = [0, 0];
        while (passed < minutes || looks.length < 2) {
            const end = Math.min((looks.length + 1) * stretch, minutes);
            do {
                const begun = Date.now();
                // Each begins in turn, so both have done everything before the first look.
                await round(people[0], people[1], ++rounds);
                await round(people[1], people[0], ++rounds);
                passed += (Date.now() - begun) / 60_000;
            } while (passed < end);
            looks.push(await atRest(people));
            const told = looks
                .at(-1)
                .map((one) => `${Math.round(one.memory)} MB, ${one.threads} threads, ${one.descriptors} descriptors`);
            console.log(`     after ${passed.toFixed(1)} minutes, ${rounds} rounds: ${told.join(" | ")}`);
        }
        return people.flatMap(({ username }, i) => rows(username, looks[0][i], looks.at(-1)[i]));
    } finally {
        await Promise.all(people.map((person) => person.leave()));
        await service.stop();
    }
}

function rows(who, first, last) {
    const count = (what) => ({ name: `soak, ${who}: ${what} at the end`, value: last[what], unit: "", limit: `${first[what]}` });
    return [
        {
            name: `soak, ${who}: memory, to that after the first minutes`,
            value: last.memory / first.memory,
            unit: "times",
            limit: "1.1 times",
            note: `${Math.round(last.memory)} and ${Math.round(first.memory)} MB`,
        },
        count("threads"),
        { ...count("descriptors"), note: changeOf(first.open, last.open) },
    ];
}

// Which kinds there are more or fewer of. The engine's local storage has one to five tables (.ldb) open, as it merges them.
function changeOf(before, after) {
    const kindOf = (target) => target.match(/^(socket|pipe|\/dev\/shm)|\.ldb$|\.log$/)?.[0] ?? basename(target);
    const change = new Map();
    for (const [targets, step] of [
        [before, -1],
        [after, 1],
    ])
        for (const kind of targets.map(kindOf)) change.set(kind, (change.get(kind) ?? 0) + step);
    return [...change].flatMap(([kind, count]) => (count ? `${kind} ${count > 0 ? "+" : ""}${count}` : [])).join(", ");
}

// Idle threads end after half a minute, and requests come and go: what stays is the least that is seen meanwhile.
async function atRest(people) {
    const least = people.map(() => ({ memory: Infinity, threads: Infinity, descriptors: Infinity }));
    for (let look = 0; look < 15; look++) {
        await wait(3000);
        for (const [i, { pexlo }] of people.entries()) {
            const open = descriptorsOf(pexlo.pid);
            if (open.length < least[i].descriptors) least[i].open = open;
            const now = {
                memory: memoryOf(pexlo.pid),
                threads: threadsOf(pexlo.pid).length,
                descriptors: open.length,
            };
            for (const what in now) least[i][what] = Math.min(least[i][what], now[what]);
        }
    }
    return least;
}

async function round(one, other, number) {
    await lookAround(one);
    const chats = [await openChat(one, other), await openChat(other, one)];
    for (let line = 0; line < 6; line++) await write(chats[line % 2], chats[1 - (line % 2)], `Round ${number}, line ${line}.`);

    const calls = await connect(one, other);
    await other.hears(1500);
    await playAndClip(one, other, number);
    await chats[1].see(`Clip ${number}.`);

    for (const window of [...calls, ...chats]) await close(window);
    await Promise.all([one.isLeftInPeace(), other.isLeftInPeace()]);
    if ((await one.pexlo.windows()).includes("rate")) await close(await one.pexlo.window("rate"));
}

const close = (window) => window.invoke("window_control", { action: "close" }).catch(() => {}); // gone before it answers

// Without the driver's handles, which would keep in memory what they point to.
async function lookAround({ main }) {
    const places = () => main.evaluate(() => document.querySelectorAll("nav[aria-label=Places] button").length);
    const count = await until(places, "the places");
    for (let place = count - 1; place >= 0; place--) {
        await main.evaluate((place) => document.querySelectorAll("nav[aria-label=Places] button")[place]?.click(), place);
        await wait(500);
    }
}

async function openChat({ main, pexlo }, { username }) {
    await main.invoke("chat_open", { username });
    return pexlo.window(`chat-${username}`);
}

async function write(from, to, text) {
    await from.click("textarea");
    await from.page.keyboard.sendCharacter(text);
    await from.page.keyboard.press("Enter");
    await to.see(text);
}

async function playAndClip({ main, play }, friend, number) {
    const record = (enabled) => main.invoke("clips_recorder_settings", { settings: { enabled, fps: 30, seconds: 10 } });
    const playing = async () => (await main.invoke("app_state")).playing;
    await play(number % 4 < 2 ? "Glimmerhaul" : "Umbra Kart League");
    await record(true);
    await until(async () => (await wait(500), (await main.invoke("clips_recorder_state")).buffered >= 6), "six recorded seconds");
    const { id } = await main.invoke("clips_clip_now");
    await record(false);
    await main.invoke("stop_game", { key: (await playing()).key });
    await main.invoke("clips_list");
    await main.invoke("clips_send", { id, to: friend.username, note: `Clip ${number}.` });
    await main.invoke("clips_delete", { id });
    await until(async () => (await wait(500), !(await playing())), "the game to end");
}
