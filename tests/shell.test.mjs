// The program on a desktop: windows, notes above a game, the tray, later starts.
import assert from "node:assert/strict";
import { execFile, execFileSync, spawn } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

import { startService } from "../service/service.mjs";
import { openDesk, start, until } from "./driver.mjs";

const run = promisify(execFile);
let folder, service, pexlo, main;
const others = [];

before(async () => {
    folder = mkdtempSync(join(tmpdir(), "pexlo-shell-"));
    execFileSync("cc", ["-o", join(folder, "Drumlin"), fileURLToPath(new URL("pc/game.c", import.meta.url)), "-lxcb"]);
    // The desktop's way to open an address: it only notes what it is told.
    writeFileSync(join(folder, "xdg-open"), `#!/bin/sh\necho "$1" >> "${folder}/opened"\n`, { mode: 0o755 });
    service = await startService();
    pexlo = await start({ service, data: folder, env: { PATH: `${folder}:${process.env.PATH}` } });
    main = await pexlo.window("main");
});
after(async () => {
    for (const other of others) other.kill();
    await pexlo?.stop();
    await service?.stop();
    rmSync(folder, { recursive: true, force: true });
});

// Another program on Pexlo's desktop.
function open(program, args = []) {
    const other = spawn(program, args, { env: { ...process.env, DISPLAY: pexlo.display }, stdio: "ignore" });
    others.push(other);
    return other;
}
async function desktop(...command) {
    const { stdout } = await run(command[0], command.slice(1), { env: { ...process.env, DISPLAY: pexlo.display } });
    return stdout.trim();
}
// The page is gone before it could hear the answer.
const closeMain = () => main.invoke("window_control", { action: "close" }).catch(() => {});
const inFront = () => desktop("xdotool", "getactivewindow", "getwindowname").catch(() => "");
const areOpen = (...labels) =>
    until(
        async () => {
            const open = await pexlo.windows();
            return open.length === labels.length && labels.every((label) => open.includes(label));
        },
        `the windows ${labels.join(", ") || "to be gone"}`,
    );
// What the X server shows of the program, whatever the program itself thinks.
async function shown() {
    const tree = await desktop("xwininfo", "-root", "-tree");
    const ids = tree
        .split("\n")
        .filter((line) => /\("pexlo" "Pexlo"\)/.test(line))
        .map((line) => line.trim().split(" ")[0]);
    const states = await Promise.all(ids.map((id) => desktop("xwininfo", "-id", id).catch(() => "")));
    return states.filter((state) => state.includes("IsViewable")).length;
}

test("a note appears above a game that fills the screen, and the game keeps the keyboard", async (context) => {
    const game = open(join(folder, "Drumlin"), ["--full-screen"]);
    context.after(() => game.kill()); // it would cover what the next tests click
    await pexlo.notesStay(30);
    await until(async () => (await inFront()) === "Drumlin", "the game in front");
    await main.invoke("notification_test", { kind: "friend" });
    const note = await pexlo.window("toast");
    await note.see("Hades II");
    const [stacked] = (await desktop("xprop", "-root", "_NET_CLIENT_LIST_STACKING")).split("\n");
    assert.ok(stacked, "a window manager runs");
    // Above everything: the last child of the root window is the one on top.
    const onTop = async () => (await desktop("xwininfo", "-root", "-children")).match(/^ +0x.*/m)[0];
    await until(async () => /"Pexlo": \("pexlo" "Pexlo"\) +460x76\+1136\+2/.test(await onTop()), "the note on top");
    assert.equal(await inFront(), "Drumlin");
    await desktop("xdotool", "mousemove", "1500", "40", "click", "1");
    assert.equal(await inFront(), "Drumlin");
});

test("two messages at once share one note, and nothing of it stays behind", async () => {
    await pexlo.notesStay(3);
    await areOpen("main");
    // A window comes to the screen and leaves it in its own time, apart from its page.
    await until(async () => (await shown()) === 1, "the earlier note to be gone from the screen");
    await pexlo.notesStay(30); // until it has been counted
    await Promise.all([1, 2].map(() => main.invoke("notification_test", { kind: "message" })));
    await areOpen("main", "message-toast");
    const withNote = await until(async () => {
        const count = await shown();
        return count > 1 && count;
    }, "the note on the screen");
    assert.equal(withNote, 2);
    await pexlo.notesStay(3);
    await areOpen("main");
    await until(async () => (await shown()) === 1, "the note to be gone from the screen");
});

test("a page reaches its service's pictures, and sends nothing anywhere", async () => {
    const [picture, foreign, request] = await main.evaluate(
        (origin) =>
            Promise.all([
                ...[`${origin}/pictures/covers/drumlin`, "http://127.0.0.1:9/plain.png"].map(
                    (address) =>
                        new Promise((resolve) => {
                            const image = new Image();
                            image.onload = () => resolve("shown");
                            image.onerror = () => resolve("refused");
                            image.src = address;
                        }),
                ),
                new Promise((resolve) => {
                    const request = new XMLHttpRequest();
                    request.onload = () => resolve("sent");
                    request.onerror = () => resolve("refused");
                    request.open("GET", `${origin}/link`);
                    request.send();
                }),
            ]),
        service.origin,
    );
    assert.deepEqual([picture, foreign, request], ["shown", "refused", "refused"]);
});

test("links lead to the person's browser, and nowhere else", async () => {
    await main.evaluate(() => {
        const links = ["https://example.org/a?b#c", "file:///etc/passwd", "mailto:kora@example.org"];
        document.body.replaceChildren(
            ...links.map((address, i) =>
                Object.assign(document.createElement("a"), {
                    href: address,
                    target: i ? "" : "_blank",
                    id: `link${i}`,
                    textContent: address,
                }),
            ),
        );
    });
    for (const i of [0, 1, 2]) await main.click(`#link${i}`);
    const opened = () => (existsSync(`${folder}/opened`) ? readFileSync(`${folder}/opened`, "utf8").trim().split("\n") : []);
    await until(() => opened().length >= 2, "the browser");
    assert.deepEqual(opened().sort(), ["https://example.org/a?b#c", "mailto:kora@example.org"]);
    assert.match(await main.evaluate("location.href"), /^pexlo-app:/);
});

test("a page whose process dies comes back, and gets no answer that was meant for the dead one", async () => {
    const lastNumber = () => main.evaluate(() => Number(pexloNative.channel(() => {}).split(":")[1]));
    const before = await lastNumber();
    const engine = await main.page.createCDPSession();
    const crashed = new Promise((resolve) => engine.once("Inspector.targetCrashed", resolve));
    engine.send("Page.crash").catch(() => {});
    await crashed;
    main = await pexlo.window("main");
    assert.equal((await main.invoke("app_state")).paired, false);
    assert.ok(Math.abs((await lastNumber()) - before) > 1000, "its calls are numbered from elsewhere");
});

test("the edges and the title bar of a window without a frame follow the mouse", async () => {
    const id = (await desktop("xdotool", "search", "--onlyvisible", "--name", "^Pexlo$")).split("\n").at(-1);
    const place = async () =>
        Object.fromEntries(
            (await desktop("xdotool", "getwindowgeometry", "--shell", id))
                .split("\n")
                .map((line) => line.split("="))
                .map(([name, value]) => [name, Number(value)]),
        );
    const drag = async (x, y, dx, dy, arrived) => {
        const moveTo = (share) => desktop("xdotool", "mousemove", `${x + dx * share}`, `${y + dy * share}`);
        const from = JSON.stringify(await place());
        await desktop("xdotool", "mousemove", `${x}`, `${y}`, "mousedown", "1");
        // The window manager takes the mouse over once the program asked it to.
        let moves = 0;
        await until(async () => {
            await moveTo(moves++ % 2 ? 0.25 : 0.5);
            return JSON.stringify(await place()) !== from;
        }, "the window to follow");
        await moveTo(1.5);
        await until(async () => arrived(await place()), "the window to arrive");
        await desktop("xdotool", "mouseup", "1");
    };
    const before = await place();
    await drag(before.X + before.WIDTH - 2, before.Y + 300, 80, 0, ({ WIDTH }) => WIDTH > before.WIDTH + 40);
    const wider = await place();
    assert.deepEqual([wider.X, wider.HEIGHT], [before.X, before.HEIGHT]);
    await drag(before.X + 300, before.Y + 20, -60, 40, ({ X }) => X < before.X - 20);
    await until(async () => (await main.evaluate("innerWidth")) === (await place()).WIDTH, "the page to fill the window");

    // A press that is over before the page has asked for anything moves nothing. It is not where the last one was: that
    // would be a double click.
    const { X, Y } = await place();
    await main.evaluate(() => addEventListener("pointerdown", () => (globalThis.pressed = true), { once: true }));
    await desktop("xdotool", "mousemove", `${X + 500}`, `${Y + 20}`, "click", "1");
    await until(() => main.evaluate("globalThis.pressed"), "the press");
    await main.invoke("window_control", { action: "show" }); // by when the window has heard of it
    for (const x of [550, 600, 650]) await desktop("xdotool", "mousemove", `${X + x}`, `${Y + 60}`, "sleep", "0.1");
    assert.deepEqual([(await place()).X, (await place()).Y], [X, Y]);
});

test("Ctrl and the wheel leave the page as large as its settings say", async () => {
    const id = (await desktop("xdotool", "search", "--onlyvisible", "--name", "^Pexlo$")).split("\n").at(-1);
    const width = await main.evaluate("innerWidth");
    await main.evaluate(() => {
        globalThis.turned = [];
        addEventListener("wheel", ({ deltaY, ctrlKey }) => turned.push([Math.sign(deltaY), ctrlKey]));
    });
    await desktop(
        "xdotool",
        "mousemove",
        "--window",
        id,
        "300",
        "300",
        "keydown",
        "ctrl",
        "click",
        "4",
        "keyup",
        "ctrl",
        "click",
        "5",
    );
    await until(() => main.evaluate("turned.length"), "the wheel without Ctrl");
    assert.deepEqual(await main.evaluate(() => [innerWidth, ...turned[0]]), [width, 1, false]);
});

test("a page with voice in it goes on behind its closed window", async () => {
    const state = () => main.evaluate("document.visibilityState");
    await main.invoke("window_keep_alive", { on: true });
    const seen = main.next("module:seen");
    await main.invoke("window_control", { action: "close" });
    assert.equal(await seen, false);
    await until(async () => (await state()) === "hidden", "the end of its drawing");
    // The engine would let the timers of such a page tick once a second.
    const ticking = await main.evaluate(async () => {
        const begun = performance.now();
        for (let tick = 0; tick < 40; tick++) await new Promise((next) => setTimeout(next, 10));
        return performance.now() - begun;
    });
    assert.ok(ticking < 20_000, `40 ticks took ${ticking} ms`);
    await main.invoke("window_keep_alive", { on: false });
    await pexlo.again();
    await until(async () => (await state()) === "visible", "the page to wake");
});

test("a closed window leaves the program in the tray, from where it comes back", async () => {
    open("trayer", ["--edge", "bottom", "--height", "32"]);
    const icon = await until(async () => {
        const tree = await desktop("xwininfo", "-root", "-tree");
        return (
            tree.split("\n").find((line) => /"panel"|trayer/.test(line)) &&
            tree.match(/^ +(0x\w+) .*\("pexlo" "Pexlo"\) +(?:32x32|\d\dx\d\d)\+/m)?.[1]
        );
    }, "the icon in the tray");
    await until(async () => (await desktop("xwininfo", "-id", icon)).includes("IsViewable"), "the icon to show");
    await closeMain();
    await areOpen();
    await desktop("xdotool", "mousemove", "--window", icon, "16", "16", "click", "1");
    main = await pexlo.window("main");
    assert.equal(await main.evaluate("location.search"), "?quick=1");
});

test("a screen reader finds what the window shows", async (t) => {
    const desk = await openDesk({ keyring: true });
    t.after(() => desk.close());
    const status = [
        "--dest",
        "org.a11y.Bus",
        "--object-path",
        "/org/a11y/bus",
        "--method",
        "org.freedesktop.DBus.Properties.Set",
    ];
    await desk.run("gdbus", ["call", "--session", ...status, "org.a11y.Status", "ScreenReaderEnabled", "<true>"]);
    const read = await start({ service, desk });
    const find = `import pyatspi, sys
desktop = pyatspi.Registry.getDesktop(0)
sys.exit(not pyatspi.findDescendant(desktop, lambda one: one.name == "Link this PC to your Pexlo account"))`;
    const isFound = () =>
        desk.run("/usr/bin/python3", ["-c", find]).then(
            () => true,
            () => false,
        );
    await until(isFound, "the title to be read");
    await read.stop();
});

test("a later start hands over its link and shows the window; with --quit it ends the program", async () => {
    await closeMain();
    await areOpen();
    const [server, channel] = ["11111111-2222-4333-8444-555555555555", "66666666-7777-4888-8999-000000000000"];
    assert.equal(await pexlo.again(`pexlo://channel/${server}/${channel}/`), 0);
    main = await pexlo.window("main");
    const invited = main.next("community:invite");
    await main.invoke("app_state"); // it listens by now
    assert.equal(await pexlo.again('"pexlo://server/drumlin-fans"'), 0);
    assert.deepEqual(await invited, { code: "drumlin-fans" });
    assert.equal(await pexlo.again("--quit"), 0);
    assert.equal(await pexlo.ended, 0);
    await pexlo.stop(); // its display
});

test("once somebody has signed in, a start with the desktop stays in the tray", async () => {
    pexlo = await start({ service, data: folder, args: ["--background"] });
    await pexlo.signIn("mira");
    assert.equal(await pexlo.stop(), 0);

    pexlo = await start({ service, data: folder, args: ["--background"] });
    await service.peer.request("GET A/profile"); // some seconds after the start
    assert.deepEqual(await pexlo.windows(), []);
});
