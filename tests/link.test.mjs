// This PC on a TV: what a viewer gets and may do, and what strangers on the network do not.

import assert from "node:assert/strict";
import { createHmac, randomBytes } from "node:crypto";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { connect, createServer } from "node:net";
import { after, before, test } from "node:test";

import WebSocket from "ws";

import { openDesk, until } from "./driver.mjs";
import { pictureOf, soundOf, startBrowser, startHost } from "./link/watching.mjs";
import { readCard, showCard, strengthOf } from "./share/card.mjs";
import { within } from "./waiting.mjs";

let desk, host, main, browser, page, port, card;

before(async () => {
    desk = await openDesk({ sound: true, size: "1000x800" });
    host = await startHost(desk);
    ({ main } = host);
    browser = await startBrowser(desk);
    page = await browser.newPage();
});
after(async () => {
    await browser?.close();
    await host?.stop();
    await desk?.close();
});

const encoders = async () => (await desk.run("pgrep", ["-P", String(host.pexlo.pid), "-f", "pipe:0"]).catch(() => "")).trim();
const hasOpenPort = async () =>
    (await desk.run("ss", ["-ltnp"]))
        .split("\n")
        .some((line) => line.includes(`pid=${host.pexlo.pid},`) && !line.includes(`:${host.pexlo.port} `));
const sees = (size) => until(async () => (await pictureOf(page)).size === size, `a picture of ${size}`);
const watch = () => page.goto(`${host.service.origin}/watch`);
const ticket = (options) =>
    JSON.stringify({ type: "ticket", ...host.service.peer.push({ type: "viewer", to: "mira", ...options }) });

async function seesTheCardMove() {
    const times = new Set();
    await until(async () => {
        const { off, time } = readCard((await pictureOf(page)).pixels, 96, 64, Date.now());
        return off < 12 && times.add(time).size > 3;
    }, "the card's colours and its running clock");
}

async function call(say) {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/`).on("error", () => {});
    const heard = [];
    socket.on("message", (text) => heard.push(JSON.parse(text)));
    const closed = new Promise((resolve) => socket.on("close", resolve));
    await within(once(socket, "open"), "a websocket");
    say(socket);
    return { socket, heard, closed: () => within(closed, "the PC to hang up") };
}

test("the port opens with the sign-in", async () => {
    assert.equal((await host.status()).enabled, true);
    assert.equal(await hasOpenPort(), false);
    await host.signIn();
    port = await host.listening();
    assert.equal(await hasOpenPort(), true);
    for (const [command, args] of [
        ["link_set_prefs", { quality: "medium" }],
        ["link_set_source", { kind: "tab" }],
        ["link_set_source", { kind: "window" }],
    ])
        await assert.rejects(main.invoke(command, args), (text) => text === "rejected:400");
});

test("a viewer sees and hears, while source, quality and sound change", async () => {
    card = await showCard(desk, "Card", { hertz: 440 });
    await watch();
    await sees("1000x800");
    await main.invoke("link_set_prefs", { quality: "low" });
    await sees("900x720");
    await page.evaluate((id) => viewer.send({ type: "source", id }), card.id);
    await sees("480x320");
    await seesTheCardMove();
    const { viewer: who, source } = await host.status(({ streaming }) => streaming);
    assert.deepEqual([who.name, source], ["This browser", { kind: "window", app: "card", title: "Card" }]);

    await until(async () => strengthOf(await soundOf(page), 440) > 2000, "the tone");
    await main.invoke("link_set_prefs", { sound: false });
    await until(async () => strengthOf(await soundOf(page), 440) < 20, "silence");
});

test("strangers are sent away without a word, and the viewer keeps watching", async () => {
    const raw = (bytes) => {
        const socket = connect(port, "127.0.0.1").on("error", () => {});
        socket.resume().write(bytes);
        return within(new Promise((resolve) => socket.on("close", resolve)), "the PC to hang up");
    };
    const stranger = async (say) => {
        const caller = await call(say);
        await caller.closed();
        assert.deepEqual(caller.heard, []);
    };
    await stranger((socket) => socket.send('{"type":"ticket","ticket":"invented"}'));
    await stranger((socket) => socket.send(ticket({ to: "kora" })));
    await stranger((socket) => socket.send(ticket() + " ".repeat(4096)));
    await stranger((socket) => socket.send(Buffer.from(ticket())));
    await stranger((socket) => Array.from({ length: 100 }, () => socket.send("x".repeat(1000), { fin: false })));
    await Promise.all([stranger(() => {}), raw(randomBytes(9000))]); // of one address, no more than two may wait
    await raw(`GET / HTTP/1.1\r\nX: ${"x".repeat(100_000)}`);
    await Promise.all(Array.from({ length: 100 }, () => raw("")));
    await seesTheCardMove();
});

test("pointer and keys arrive only with the preference on, and nothing stays held", async () => {
    let seen = "";
    const xev = desk.spawn("stdbuf", ["-oL", "xev", "-geometry", "200x200+700+400"], { stdio: ["ignore", "pipe", "ignore"] });
    xev.stdout.on("data", (text) => (seen += text));
    await until(() => seen.includes("Expose"), "xev");
    await desk.run("xdotool", ["search", "--name", "^Event Tester$", "windowfocus", "--sync"]);
    await main.invoke("link_set_source", { kind: "screen", n: 0 });
    await sees("900x720");
    const input = (record) => until(() => page.evaluate((record) => viewer.input(record), record), "the data channel");
    const count = (event, key) => seen.split("\n\n").filter((one) => one.includes(event) && one.includes(`, ${key})`)).length;

    await main.invoke("link_set_prefs", { pointer: true });
    await input({ type: "move", x: 0.8, y: 0.65 });
    await until(() => seen.includes("root:(799,519)"), "the pointer");
    await input({ type: "key", code: "ShiftLeft", down: true });
    await until(() => count("KeyPress", "Shift_L") === 1, "the key");
    await main.invoke("link_set_prefs", { pointer: false });
    await input({ type: "key", code: "KeyB", down: true });
    await until(() => count("KeyRelease", "Shift_L") === 1, "the key's release");
    assert.equal(count("KeyPress", "b") + count("KeyPress", "B"), 0);

    // Shown alone, the window comes to the front, and what covers it later is out of reach.
    let above = "";
    const cover = desk.spawn("stdbuf", ["-oL", "xev", "-name", "Cover", "-geometry", "300x300+650+350"], {
        stdio: ["ignore", "pipe", "ignore"],
    });
    cover.stdout.on("data", (text) => (above += text));
    const front = () => desk.run("xdotool", ["getactivewindow", "getwindowname"]).catch(() => "");
    const comesToFront = (name) => until(async () => (await front()).trim() === name, `${name} in front`);
    const click = async () => {
        for (const down of [true, false]) await input({ type: "button", button: 0, down });
    };
    await comesToFront("Cover");
    await main.invoke("link_set_prefs", { pointer: true });
    await main.invoke("link_set_source", { kind: "window", app: "xev", title: "Event Tester" });
    await comesToFront("Event Tester");
    await sees("200x200");
    await input({ type: "move", x: 0.5, y: 0.5 });
    await desk.run("xdotool", ["search", "--name", "^Cover$", "windowactivate", "--sync"]);
    await click();
    await input({ type: "key", code: "KeyB", down: true });
    await input({ type: "move", x: 0.1, y: 0.5 });
    await until(() => /root:\(7[0-4]\d,/.test(above), "the pointer, which comes after the key");
    await main.invoke("link_set_source", { kind: "window", app: "xev", title: "Event Tester" });
    await comesToFront("Event Tester");
    await until(async () => (await click(), seen.includes("ButtonPress")), "a click");
    assert.doesNotMatch(above, /ButtonPress|KeyPress/);
    assert.equal(count("KeyPress", "b"), 0);
});

test("a source that closes is told, and Stop leaves no encoder", async () => {
    await main.invoke("link_set_source", { kind: "window", app: "CARD", title: "" });
    await sees("480x320");
    assert.notEqual(await encoders(), "");
    card.close();
    await until(() => page.evaluate(() => document.querySelector("p").textContent.includes("has closed")), "the sentence");
    await main.invoke("link_set_source", { kind: "screen" });
    await sees("900x720");
    await main.invoke("link_disconnect");
    await host.status(({ viewer, streaming }) => !viewer && !streaming);
    assert.equal(await encoders(), "");
});

test("a TV gets in while a stranger knocks as fast as they can", async () => {
    let busy = true;
    const stranger = async () => {
        while (busy) {
            const socket = new WebSocket(`ws://127.0.0.1:${port}/`, { localAddress: "127.0.0.2" }).on("error", () => {});
            socket.on("open", () => socket.send('{"type":"ticket","ticket":"invented"}'));
            await new Promise((resolve) => socket.on("close", resolve));
        }
    };
    const strangers = Promise.all(Array.from({ length: 20 }, stranger));
    const checks = () => host.service.peer.requests("POST A/app/link/accept").length;
    const [before, since] = [checks(), Date.now()];
    for (let tvs = 0; tvs < 4; ++tvs) {
        const { socket, heard } = await call((socket) => socket.send(ticket()));
        await until(() => heard.length, "the greeting");
        socket.terminate();
    }
    const seconds = (Date.now() - since) / 1000;
    assert.ok(checks() - before <= 4 * seconds + 1, `${checks() - before} checks in ${seconds} s`);
    busy = false;
    await strangers;
});

test("a ticket counts once, and a device with a key must prove its answer", async () => {
    for (const key of ["wrong", "secret"]) {
        const once = ticket({ key: "secret" });
        const caller = await call((socket) => socket.send(once));
        const next = (wanted) => until(() => caller.heard.find(({ type }) => type === wanted), wanted);
        const send = (message) => caller.socket.send(JSON.stringify(message));
        const { sources, current } = await next("sources");
        assert.deepEqual(
            [sources.map(({ id, thumb }) => [id, thumb])],
            [[[current, null]]],
            "only what is shown, without a picture",
        );
        assert.equal(caller.heard[0].type, "hello");
        send({ type: "start", quality: "low" });
        const check = (key, sdp) => createHmac("sha256", key).update(sdp).digest("hex");
        const offer = await next("offer");
        assert.equal(offer.check, check("secret", offer.sdp));
        const sdp = await page.evaluate(async (offer) => {
            const connection = new RTCPeerConnection();
            await connection.setRemoteDescription(offer);
            return (await connection.createAnswer()).sdp;
        }, offer);
        send({ type: "answer", sdp, check: check(key, sdp) });
        send({ type: "source", id: "none" });
        await (key === "secret" ? next("problem") : caller.closed());
        const again = await call((socket) => socket.send(once));
        await again.closed();
        assert.deepEqual(again.heard, []);
    }
});

test("a viewer that pings without reading, or talks nonsense, is sent away", async () => {
    for (const misbehave of [
        (socket) => (
            socket.pause(),
            socket.send('{"type":"?"}'),
            Array.from({ length: 200 }, () => socket.ping("x".repeat(125)))
        ),
        (socket) => socket.send("[]"),
        (socket) => socket.send(JSON.stringify({ type: "?", more: "x".repeat(65536) })),
    ]) {
        const { socket, heard } = await call((socket) => socket.send(ticket()));
        await until(() => heard.length, "the greeting");
        await host.status(({ viewer }) => viewer);
        await until(async () => (misbehave(socket), !(await host.status()).viewer), `the end of ${misbehave}`);
        socket.terminate();
    }
});

test("a TV is asked to show, a phone gets a sealed offer, and neither saves the switch", async () => {
    await main.invoke("link_set_enabled", { on: false });
    await host.status(({ running }) => !running);
    const { id } = await host.service.peer.push({ type: "viewer", to: "mira" });
    const asked = host.service.peer.request("POST A/app/link/show");
    await main.invoke("link_show_tv", { id });
    assert.deepEqual((await asked).body, { id });
    const { auto, port } = await host.status();
    assert.equal(auto, false);
    assert.equal(host.service.peer.requests("PUT A/app/link/host").at(-1).body.port, port, "the TV can find the PC by then");

    await main.invoke("link_show_phone");
    const { offer } = (await host.service.peer.request("POST A/app/link/offer")).body;
    assert.ok(offer.length > 500 && offer.length <= 20_000, "it holds a small picture");
    assert.ok(!Buffer.from(offer, "base64").includes("your screen"));
    await main.invoke("link_unlink", { id });
    assert.ok((await main.invoke("link_devices")).every((device) => device.id !== id));
});

test("the phone switches the link and its sound", async () => {
    await main.invoke("settings_set", { settings: { phoneRemote: true } });
    const { key: recoveryKey } = await main.invoke("e2e_recovery_key");
    const { device } = host.service.peer.requests("PUT A/app/link/host")[0];
    for (const [action, ...expected] of [
        ["linkoff", "closed", false, false],
        ["linkoff", "idle", false, false],
        ["soundon", "started", false, true],
        ["linkon", "started", true, true],
    ]) {
        await host.service.peer.push({ type: "remote", to: "mira", device, action, recoveryKey });
        const { outcome } = (await host.service.peer.request("POST A/app/remote/result")).body;
        const { enabled, sound } = await host.status();
        assert.deepEqual([outcome, enabled, sound], expected, action);
    }
    assert.equal((await host.status()).auto, false);
});

test("switching off and signing out end the session and close the port", async () => {
    for (const end of [() => main.invoke("link_set_enabled", { on: false }), () => main.invoke("unpair")]) {
        await main.invoke("link_set_enabled", { on: true });
        await host.listening();
        await watch();
        await sees("900x720");
        await end();
        await host.status(({ running, viewer }) => !running && !viewer);
        await until(async () => !(await hasOpenPort()), "the port to close");
        assert.equal(await encoders(), "");
    }
});

test("no encoder outlives a program that is killed", async () => {
    await host.signIn();
    await host.listening();
    await watch();
    await sees("900x720");
    const encoder = await encoders();
    assert.match(encoder, /^\d+$/);
    await host.pexlo.kill();
    await until(() => !existsSync(`/proc/${encoder}/exe`), "the encoder to end");
});

test("a taken port is a sentence", async (t) => {
    const other = createServer().listen(0, "127.0.0.1");
    await once(other, "listening");
    const taken = other.address().port;
    const second = await startHost(desk, { PEXLO_LINK_ADDRESS: `127.0.0.1:${taken}` });
    t.after(() => (other.close(), second.stop()));
    await second.signIn();
    const { error } = await second.status(({ error }) => error);
    assert.equal(error, `Another program uses port ${taken}, which Pexlo Link needs.`);
    await assert.rejects(second.main.invoke("link_show_tv", { id: "any" }), (text) => text === `said:${error}`);
});
