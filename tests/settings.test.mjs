// The settings by the person's own mouse and keys, as the desk brings them.

import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { openDesk, start, startSignedIn, until } from "./driver.mjs";

let service, desk, pexlo, main;
const xdotool = (...commands) =>
    desk.run(
        "xdotool",
        commands.flatMap((command) => command.split(" ")),
    );

before(async () => {
    [service, desk] = await Promise.all([startService(), openDesk()]);
    ({ pexlo, main } = await startSignedIn({ service, desk, as: "mira", modules: ["community"] }));
});
after(async () => {
    await pexlo?.stop();
    await desk?.close();
    await service?.stop();
});

async function openPage(name) {
    await main.click('nav[aria-label="Places"] button::-p-text(Settings)');
    await main.click(`nav[aria-label="Settings"] button::-p-text(${name})`);
    await main.page.waitForSelector(`.settings .content[aria-label="${name}"]`);
}

/** Where a part of the page is on the screen; `along` says how far from its left end. */
async function placeOf(selector, along = 0.5) {
    const element = await main.page.waitForSelector(selector, { visible: true });
    return element.evaluate((element, along) => {
        element.scrollIntoView({ block: "center" });
        const { x, y, width, height } = element.getBoundingClientRect();
        return [screenX + x + along * width, screenY + y + height / 2].map(Math.round);
    }, along);
}
async function press(selector) {
    const [x, y] = await placeOf(selector);
    await xdotool(`mousemove ${x} ${y} click 1`);
}

test("the page changes its size when the slider is let go, and not under the pointer", async () => {
    await openPage("Accessibility");
    const slider = 'input[aria-label="Zoom"]';
    const zoom = () => main.page.$eval(slider, (slider) => Number.parseInt(slider.ariaValueText));
    const width = () => main.evaluate("innerWidth");
    const before = await width();

    const [x, y] = await placeOf(slider, 0.2);
    await xdotool(`mousemove ${x} ${y} mousedown 1`);
    const [further] = await placeOf(slider, 0.4);
    for (const part of [0.2, 0.4, 0.6, 0.8, 1]) await xdotool(`mousemove ${Math.round(x + part * (further - x))} ${y}`);
    await until(async () => (await zoom()) >= 120, "the number");
    assert.equal(await width(), before);
    await xdotool("mouseup 1");
    await until(async () => (await width()) < before, "the larger page");
    assert.ok((await zoom()) <= 130);

    await main.click(".settings .reset");
    await until(async () => (await width()) === before, "the page as it was");
});

test("a choice can be read while the pointer is on it", async () => {
    await openPage("Accessibility");
    const looks = () =>
        main.page.$$eval(".pills .on", (chosen) => {
            const colours = chosen.map((pill) => `${getComputedStyle(pill).color} on ${getComputedStyle(pill).backgroundColor}`);
            return { pointed: chosen.find((pill) => pill.matches(":hover"))?.innerText, colours: [...new Set(colours)] };
        });
    await press('[aria-label="Messages"] button::-p-text(One line each)');
    await until(async () => (await looks()).pointed === "One line each", "the choice");
    await until(() => main.evaluate("!document.querySelector('.pills .on:hover').getAnimations().length"), "its colours");
    assert.equal((await looks()).colours.length, 1);
});

const field = (label) => `::-p-xpath(//button[span="${label}: "])`;
const text = (label) => main.page.$eval(field(label), (field) => field.textContent.split(": ")[1]);
// Its answer comes after that to whatever the page has asked before.
const settled = () => main.invoke("app_state");
async function choose(label, key) {
    await press(field(label));
    await until(async () => (await text(label)).startsWith("Press"), "the field to wait");
    await settled();
    await xdotool(`key ${key}`);
    await until(async () => !(await text(label)).startsWith("Press"), "the field to have its key");
    await settled();
}

test("a key that does something goes into the field that waits for one, and does nothing else", async () => {
    await openPage("Key bindings");
    await main.evaluate(() => {
        globalThis.actions = [];
        pexloNative.listen("keybind", (action) => actions.push(action));
    });
    await choose("Mute or unmute", "F8");
    await choose("Leave the voice channel", "F8");
    assert.deepEqual([await text("Mute or unmute"), await text("Leave the voice channel")], ["Not set", "F8"]);
    assert.deepEqual(await main.evaluate("actions"), []);
    await choose("Camera on or off", "Escape");
    await xdotool("key F8");
    await until(async () => (await main.evaluate("actions")).length, "the key");
    assert.deepEqual(await main.evaluate("actions"), ["leave"]);

    await choose("Go to friends", "F8");
    assert.deepEqual([await text("Leave the voice channel"), await text("Go to friends")], ["Not set", "F8"]);
    await xdotool("key F8");
    await main.page.waitForSelector("h1::-p-text(Friends)");
});

test("a key that is held goes into no field that is opened meanwhile", async () => {
    await openPage("Key bindings");
    await choose("Push-to-talk", "v");
    await main.evaluate(() => {
        globalThis.repeats = [];
        addEventListener("keydown", (event) => repeats.push(event.repeat), true);
    });
    await xdotool("keydown v");
    await press(field("Camera on or off"));
    await until(async () => (await main.evaluate("repeats.length")) > 40, "the key to repeat");
    const [, ...later] = await main.evaluate("repeats");
    assert.ok(later.every(Boolean), "a repeat was taken for a new press");
    assert.ok((await text("Camera on or off")).startsWith("Press"));
    assert.equal(await text("Push-to-talk"), "V");
    await xdotool("keyup v key Escape");
});

test("push-to-talk begins and ends by turns, however often the keys change meanwhile", async () => {
    await main.evaluate(() => {
        globalThis.told = [];
        pexloNative.listen("keybind", (action) => told.push(action));
        globalThis.changing = true;
        globalThis.changed = (async () => {
            const bindings = [{ action: "ptt", key: "V" }];
            while (changing) for (const resting of [true, false]) await pexloNative.invoke("keybinds_set", { bindings, resting });
        })();
    });
    await xdotool("key --delay 2 --repeat 400 v");
    await main.evaluate("changing = false, changed");
    await xdotool("key v");
    await until(() => main.evaluate("told.at(-1) === 'ptt:up'"), "its end");
    const told = await main.evaluate("told");
    assert.deepEqual(
        told,
        told.map((_, i) => (i % 2 ? "ptt:up" : "ptt:down")),
    );
});

test("a click that brings the window to the front counts", async () => {
    await openPage("Overlay");
    desk.spawn("xev", ["-name", "another program", "-geometry", "200x100+0+0"]);
    const other = await until(() => xdotool("search --onlyvisible --name another").catch(() => ""), "another program");
    await xdotool(`windowactivate --sync ${other.trim()}`);
    await until(() => main.evaluate("!document.hasFocus()"), "the other program in front");
    await press('[role="switch"][aria-label="Show the overlay in games"]');
    await until(async () => (await main.invoke("overlay_settings")).settings.enabled, "the overlay");
});

test("in high contrast the servers' quiet texts stand out from the servers' own colours", async () => {
    const light = { frame: "#d8dee4", page: "#ffffff", panel: "#eef1f4", accent: "#0a66d0", text: "#16202a" };
    await main.click('nav[aria-label="Places"] button::-p-text(Servers)');
    await main.page.waitForSelector(".module small");
    // How bright text and ground are, from 0 to 765.
    async function brightness(app, servers) {
        await main.evaluate(
            (appearance) => {
                const key = "pexlo.prefs";
                localStorage.setItem(
                    key,
                    JSON.stringify({ accessibility: { contrast: "high", reduceMotion: "on" }, appearance }),
                );
                dispatchEvent(new StorageEvent("storage", { key }));
            },
            { app, servers },
        );
        await main.evaluate(() => new Promise(requestAnimationFrame));
        return main.page.$eval(".module", (module) => {
            const sum = (colour) => colour.match(/\d+/g).reduce((sum, part) => sum + Number(part), 0);
            return [getComputedStyle(module.querySelector("small")).color, getComputedStyle(module).backgroundColor].map(sum);
        });
    }
    const [onDark, dark] = await brightness({ theme: "custom", custom: light }, { theme: "ember" });
    const [onLight, white] = await brightness({ theme: "ember" }, { theme: "custom", custom: light });
    assert.ok(onDark - dark > 400 && white - onLight > 400, `${onDark} on ${dark}, ${onLight} on ${white}`);
});

test("what follows the system follows the desktop's own choices", async () => {
    const home = mkdtempSync(join(desk.folder, "home-"));
    mkdirSync(join(home, "config/glib-2.0/settings"), { recursive: true });
    writeFileSync(join(home, "config/glib-2.0/settings/keyfile"), "[org/gnome/desktop/interface]\nenable-animations=false\n");
    const env = {
        LC_ALL: undefined,
        LANGUAGE: undefined,
        LANG: "en_US.UTF-8",
        LC_TIME: "de_DE.UTF-8",
        GSETTINGS_BACKEND: "keyfile",
    };
    const another = await start({ desk, data: home, env });
    try {
        const { page } = await another.window("main");
        await page.waitForSelector(':root[data-motion="reduced"]');
        const texts = await page.evaluate(() => {
            const time = new Date(2026, 11, 27, 15, 5);
            return [time.toLocaleString(), time.toLocaleDateString(undefined, { day: "numeric", month: "long" })];
        });
        assert.deepEqual(texts, ["27.12.2026, 15:05:00", "27 December"]);
    } finally {
        await another.stop();
    }
});

test("notes that were dragged away over a game come back to the corner that is chosen", async () => {
    const dragged = async () => (await main.invoke("overlay_settings")).settings.notesAt;
    const corners = () => main.page.$$eval('[aria-label="Where"] .on', (chosen) => chosen.map((corner) => corner.innerText));
    const comeBackBy = async (selector) => {
        const { settings } = await main.invoke("overlay_settings");
        await main.invoke("overlay_settings_set", { settings: { ...settings, notesAt: [0.5, 1] } });
        await openPage("Appearance");
        await openPage("Notifications");
        await until(async () => !(await corners()).length, "no corner to be chosen");
        await press(selector);
        await until(async () => !(await dragged()), "the notes to be back");
        await until(async () => (await corners()).length, "their corner");
    };
    await comeBackBy('[aria-label="Where"] button::-p-text(Top right)');
    assert.deepEqual(await corners(), ["Top right"]);
    await comeBackBy('[aria-label="Where"] button::-p-text(Top left)');
    assert.deepEqual(await corners(), ["Top left"]);
    await comeBackBy(".settings .reset");
    assert.deepEqual(await corners(), ["Top right"]);
});
