// Two friends spend an evening at two PCs, and nothing is switched off on the way: add-ons, a chat, a call, a game that
// is shown in it, and a clip of that game.

import assert from "node:assert/strict";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { press, seat } from "./callers.mjs";
import { until } from "./driver.mjs";

const GAME = "Glimmerhaul";
const [MIRAS, KORAS] = [1500, 2500];
let service, mira, kora, mirasChat, korasChat, mirasCall, korasCall;

before(async () => {
    service = await startService();
    [mira, kora] = await Promise.all([seat(service, "mira", { games: true }), seat(service, "kora")]);
    // Without a graphics card, animations take the processor from what is tested.
    const calm = JSON.stringify({ accessibility: { reduceMotion: "on" } });
    for (const { main } of [mira, kora]) await main.evaluate((text) => localStorage.setItem("pexlo.prefs", text), calm);
});
after(async () => {
    await Promise.all([mira?.leave(), kora?.leave()]);
    await service?.stop();
});

const place = (name) => `nav[aria-label=Places] ::-p-text(${name})`;

async function write(chat, text) {
    await chat.type("textarea", text);
    await chat.page.keyboard.press("Enter");
}

// The game is a bright ball that flies over a dark screen. `moving` is what must take several values while it is seen.
async function seesTheGame(window, video, moving) {
    await window.page.waitForSelector(video);
    const look = (element) => {
        const [width, height] = [64, 36];
        const context = new OffscreenCanvas(width, height).getContext("2d");
        context.drawImage(element, 0, 0, width, height);
        const { data } = context.getImageData(0, 0, width, height);
        const bright = [...Array(width * height).keys()].filter((at) => data[4 * at + 2] > 100);
        return { ballSize: bright.length, ballPlace: bright[0], time: element.currentTime };
    };
    const values = new Set();
    let seen;
    await until(async () => {
        seen = await window.page.$eval(video, look);
        return seen.ballSize > 5 && seen.ballSize < 200 && values.add(seen[moving]).size > 3;
    }, `the game in ${video}`).catch((failure) => assert.fail(`${failure} Seen last: ${JSON.stringify(seen)}`));
}

const seesTheShare = () => seesTheGame(korasCall, ".remote-screen video", "ballPlace");

test("they add the add-ons", async () => {
    async function add({ main }, names) {
        await main.click(place("All"));
        await main.click("button b::-p-text(Add-ons)");
        for (const name of names) {
            await main.click(`::-p-aria(Add ${name})`);
            await main.page.waitForSelector(place(name));
        }
        await main.see("How should your servers look?");
        await main.click("text=Done");
    }
    await Promise.all([add(mira, ["Clips", "Vault", "Servers"]), add(kora, ["Servers"])]);
});

test("they write", async () => {
    mirasChat = await mira.pexlo.chatWith("kora");
    await write(mirasChat, "One round?");
    korasChat = await kora.pexlo.chatWith("mira");
    await korasChat.see("One round?");
    await write(korasChat, "Call me");
    await mirasChat.see("Call me");
});

test("they call", async () => {
    mira.hum(MIRAS);
    kora.hum(KORAS);
    await mirasChat.click("[aria-label=Call]");
    await kora.answer();
    [mirasCall, korasCall] = [await mira.windowWith(kora), await kora.windowWith(mira)];
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS)]);
});

test("Mira plays, and shows the game's window", async () => {
    await mira.play(GAME);
    // On a very busy PC the first picture comes too late; the window says so, and she tries again.
    await until(async () => {
        await press(mirasCall, "Share screen");
        await mirasCall.click(`.source-tile[title="${GAME}"]`);
        await mirasCall.click(".share-picker .actions .primary");
        await mirasCall.page.waitForFunction(() => !document.querySelector(".share-picker, .controls [aria-busy=true]"));
        return mirasCall.page.$(".own-screen");
    }, "the share to begin");
    await seesTheShare();
});

test("she saves a clip and sends it, and Kora plays it", async () => {
    const { main } = mira;
    await main.invoke("clips_recorder_settings", { settings: { fps: 30, seconds: 10 } });
    await main.click(place("Clips"));
    await main.click(".clips-recorder [role=switch]");
    await until(async () => (await main.invoke("clips_recorder_state")).buffered >= 4, "four recorded seconds");
    await mira.desk.run("xdotool", ["key", "alt+F8"]);
    await main.page.waitForSelector(".clips-card");
    const [clip] = await main.invoke("clips_list");
    assert.equal(clip.game, GAME);

    await main.invoke("clips_send", { id: clip.id, to: "kora", note: "Look at this" });
    await korasChat.see("Look at this");
    await korasChat.click(`text=${clip.name}`);
    await korasChat.page.waitForSelector("dialog video");
    // A busy PC may miss the first round, even all of it.
    await korasChat.page.$eval("dialog video", (video) => {
        const missed = video.ended;
        video.loop = true;
        if (missed) return video.play();
    });
    await seesTheGame(korasChat, "dialog video", "time");
});

test("the call has lasted through it all, and leaves its record when they hang up", async () => {
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS), seesTheShare()]);
    await mira.main.click(".clips-recorder [role=switch]");
    await press(korasCall, "Hang up");
    await Promise.all([mira.isLeftInPeace(), kora.isLeftInPeace()]);
    const records = service.peer.requests("POST A/app/calls/record").map(({ by, body }) => `${by} ${body.outcome}`);
    assert.deepEqual(records, ["mira ended"]);
});
