// One of two people in a call shares a window; what the other sees and hears is read at their page and speakers.

import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { press, seat } from "./callers.mjs";
import { until } from "./driver.mjs";
import { readCard, showCard } from "./share/card.mjs";
import { openBrowser } from "./vault.mjs";

const [CARD, HERS, STREAMED, KORAS, MIRAS] = [1000, 1600, 2000, 2500, 3500];
let service, mira, kora, sharing, watching, card;

before(async () => {
    service = await startService();
    [mira, kora] = await Promise.all([seat(service, "mira"), seat(service, "kora")]);
    card = await showCard(mira.desk, "Card", { hertz: CARD });
    kora.hum(KORAS);
});
after(async () => {
    await Promise.all([mira?.leave(), kora?.leave()]);
    await service?.stop();
});

async function choose(source, window = sharing) {
    if (source.startsWith("Screen")) await window.click("text=Screens");
    await window.click(`.source-tile[title="${source}"]`);
    await window.click(".share-picker .actions .primary");
}

// Each of them once. With `done` it is passed on all the same.
function refuse(kinds, done = false) {
    for (const kind of kinds) service.peer.script({ on: "POST A/app/calls/signal", where: { kind }, status: 502, done });
}

async function look(window) {
    const { pixels, now } = await window.evaluate(() => {
        const context = document.createElement("canvas").getContext("2d");
        const video = document.querySelector(".remote-screen video");
        if (video) context.drawImage(video, 0, 0, 96, 64);
        return { pixels: [...context.getImageData(0, 0, 96, 64).data], now: Date.now() };
    });
    return readCard(pixels, 96, 64, now);
}

// In its colours, with a time on its clock that was still to come.
async function seesTheCard(window = watching, mostOff = 10) {
    const asked = Date.now();
    let seen;
    const isCard = async () => (seen = await look(window)).off <= mostOff && seen.time > asked;
    await until(isCard, "the card").catch((failure) => assert.fail(`${failure} Seen last: ${JSON.stringify(seen)}`));
}

async function stop() {
    await press(sharing, "Stop sharing");
    await watching.page.waitForSelector(".remote-screen", { hidden: true, timeout: 0 });
}

test("a call that begins with a share shows the window and plays its sound, whichever signal is refused", async () => {
    refuse(["invite", "accept", "offer", "answer", "candidate", "state"]);
    await mira.main.invoke("call_open", { username: "kora", mode: "share" });
    sharing = await mira.windowWith(kora);
    await choose("Card");
    await kora.answer();
    watching = await kora.windowWith(mira);
    await seesTheCard();
    await kora.hears(CARD);

    await watching.page.focus(".remote-screen");
    await watching.page.keyboard.press("m");
    await kora.hearsNo(CARD);
    await watching.page.keyboard.press("m");
    await kora.hears(CARD);

    // The menu that a click opens takes the same keys, and Escape closes it alone.
    const fullScreen = (on) => watching.page.waitForSelector(`.remote-screen${on ? ".whole" : ":not(.whole)"}`, { timeout: 0 });
    const menu = (there) => watching.page.waitForSelector(".screen-menu", { [there ? "visible" : "hidden"]: true, timeout: 0 });
    await watching.click(".remote-screen video");
    await menu(true);
    await watching.page.keyboard.press("m");
    await watching.see("Unmute");
    await watching.page.keyboard.press("m");
    await watching.page.keyboard.press("f");
    await Promise.all([fullScreen(true), menu(false)]);
    await watching.click(".remote-screen video");
    await menu(true);
    await watching.page.keyboard.press("Escape");
    await menu(false);
    await fullScreen(true);
    await watching.page.keyboard.press("Escape");
    await fullScreen(false);

    await mira.main.invoke("keybinds_set", { bindings: [{ action: "share", key: "F8" }] });
    await mira.desk.run("xdotool", ["key", "F8"]);
    await watching.page.waitForSelector(".remote-screen", { hidden: true, timeout: 0 });
    await kora.hearsNo(CARD);
});

test("the key brings the window up with the chooser; the call's voices do not come back with a whole screen", async () => {
    const hidden = sharing.next("module:seen");
    await sharing.invoke("window_control", { action: "minimize" });
    assert.equal(await hidden, false);
    await mira.desk.run("xdotool", ["key", "F8"]);
    await until(() => sharing.evaluate("!document.hidden && document.hasFocus()"), "the call's window in front");
    const voice = mira.hum(MIRAS); // through a program, as who changes the voice
    for (const module of [
        "module-null-sink sink_name=game",
        "module-loopback source=game.monitor sink=speakers",
        "module-remap-source master=game.monitor source_name=stream",
    ])
        await mira.desk.run("pactl", ["load-module", ...module.split(" ")]);
    const streamed = mira.hum(STREAMED, "game");
    await choose("Screen 1");
    await Promise.all([mira.hears(KORAS), kora.hears(CARD), kora.hears(MIRAS), kora.hears(STREAMED)]);
    await kora.hearsNo(KORAS);
    await press(sharing, "Mute");
    await kora.hearsOnly(STREAMED, MIRAS);
    await press(sharing, "Unmute");
    voice.kill();
    streamed.kill();
    await stop();
});

// The engine makes video of a canvas by BT.601 and shows all video by BT.709, which shifts strong colours by up to 22.
for (const [way, missing, mostOff] of [
    ["raw pictures", "nothing", 10],
    ["the drawing worker", "MediaStreamTrackGenerator", 30],
    ["the page's thread", "OffscreenCanvas", 30],
])
    test(`${way}: the picture moves on while the call's window is minimized`, async () => {
        await sharing.evaluate((name) => delete globalThis[name], missing);
        refuse(["offer", "answer", "state"], true);
        await press(sharing, "Share screen");
        await choose("Card");
        await seesTheCard(watching, mostOff);
        const hidden = sharing.next("module:seen");
        await sharing.invoke("window_control", { action: "minimize" });
        assert.equal(await hidden, false);
        for (let i = 0; i < 3; i++) await seesTheCard(watching, mostOff);
        await kora.hears(CARD);
        await mira.main.invoke("call_open", { username: "kora", mode: "voice" });
        await stop();
    });

test("of a browser's windows the friend sees the chosen one, whatever its title does meanwhile", async (t) => {
    const settings = join(mira.pexlo.home, "config/chromium");
    mkdirSync(settings, { recursive: true });
    writeFileSync(join(settings, "Local State"), '{"hardware_acceleration_mode":{"enabled":false}}');
    const colours = { "/bank": "#00a000", "/chat": "#a00000" };
    const browser = await openBrowser(mira.desk, (_, path) => `<title>${path}</title><body bgcolor="${colours[path]}">`);
    t.after(browser.close);
    await browser.page.goto("http://mail.example/bank");
    const control = await browser.page.createCDPSession();
    await control.send("Target.createTarget", { url: "http://mail.example/chat", newWindow: true });
    const chat = await until(async () => (await browser.page.browser().pages()).find((page) => page.url().endsWith("/chat")));

    await press(sharing, "Share screen");
    await sharing.click('.source-tile[title^="/chat"]');
    await sharing.click("text=Turn off hardware acceleration in Chromium");
    await chat.evaluate(() => (document.title = "Kora writes"));
    await until(() => mira.desk.run("xdotool", ["search", "--name", "^Kora writes"]).catch(() => ""), "the other title");
    await sharing.click(".share-picker .actions .primary");
    await sharing.click("text=Restart and share");
    const [red, green] = await until(() =>
        watching.evaluate(() => {
            const context = document.createElement("canvas").getContext("2d");
            const video = document.querySelector(".remote-screen video");
            if (video) context.drawImage(video, 0, 0, 8, 8);
            const seen = [...context.getImageData(4, 6, 1, 1).data];
            return Math.max(seen[0], seen[1]) > 100 && seen;
        }),
    );
    assert.ok(red > green, "the bank is seen");
    await stop();
});

test("both share at once; a window that closes ends its share and nothing else", async () => {
    await showCard(kora.desk, "Hers", { hertz: HERS });
    await Promise.all([press(sharing, "Share screen"), press(watching, "Share screen")]);
    service.peer.script({ on: "POST A/app/calls/signal", delay: 700, times: 4 }); // their offers cross
    await Promise.all([choose("Card"), choose("Hers", watching)]);
    await Promise.all([seesTheCard(watching, 30), seesTheCard(sharing)]);
    card.close();
    await watching.page.waitForSelector(".remote-screen", { hidden: true, timeout: 0 });
    await sharing.see("Share screen");
    await Promise.all([seesTheCard(sharing), mira.hears(HERS), mira.hears(KORAS)]);
});
