// A call from inside a game that fills the screen: the note, the keys, the card and the panel. xev tells what reaches the
// game, xprop which window is active. PEXLO_PICTURES names a folder for pictures of it.

import assert from "node:assert/strict";
import { after, before, describe, test } from "node:test";

import { startService } from "../service/service.mjs";
import { press, seat } from "./callers.mjs";
import { until } from "./driver.mjs";

for (const compositor of [false, true])
    describe(compositor ? "with a compositor" : "without a compositor", () => {
        let service, mira, kora, game, call;
        let gameSaw = "";
        let activeWindows = "";

        const xdotool = (...commands) =>
            mira.desk.run(
                "xdotool",
                commands.flatMap((command) => command.split(" ")),
            );
        const picture = (name, { desk } = mira) =>
            process.env.PEXLO_PICTURES && desk.picture(`${process.env.PEXLO_PICTURES}/${name}-${compositor}.png`);
        const find = async (title) => (await xdotool(`search --onlyvisible --name ^${title}$`).catch(() => "")).trim();
        const colourAt = (x, y) =>
            mira.desk.run("import", ["-window", "root", "-crop", `1x1+${x}+${y}`, "-format", "%[hex:p]", "info:"]);
        const gameGets = (pattern) => until(() => pattern.test(gameSaw), `the game to get ${pattern}`);
        const watch = (command, take) =>
            mira.desk
                .spawn("stdbuf", ["-oL", ...command.split(" ")], { stdio: ["ignore", "pipe", "ignore"] })
                .stdout.on("data", take);
        // Something other than the game's background is on the screen there. Cards are as dark as it, so it is asked of
        // what they show; and they slide in from beside the screen, where every colour is nought.
        async function standsAbove(window, selector) {
            const element = await window.page.waitForSelector(selector, { visible: true });
            const middle = () =>
                element.evaluate((element) => {
                    const { x, y, width, height } = element.getBoundingClientRect();
                    return [screenX + x + width / 2, screenY + y + height / 2].map(Math.round);
                });
            return until(async () => {
                const place = await middle();
                const isAbove = !/^(0C(0C)?0F|0+$)/.test(await colourAt(...place));
                return isAbove && String(place) === String(await middle()) && place; // and does not move any more
            }, `${selector} above the game`);
        }

        before(async () => {
            service = await startService();
            [mira, kora] = await Promise.all([seat(service, "mira", { games: true, compositor }), seat(service, "kora")]);
            kora.hum(2500);
            const bindings = Object.entries({ mute: "Ctrl+Shift+M", leave: "F9", ptt: "V" }).map(([action, key]) => ({
                action,
                key,
            }));
            await mira.main.invoke("keybinds_set", { bindings });
            await mira.main.invoke("overlay_settings_set", { settings: { enabled: true, side: "right", place: "bottom" } });
            game = await mira.play("Glimmerhaul");
            await xdotool(`windowactivate --sync ${game}`);
            watch(`xev -id ${game} -event keyboard -event button`, (text) => (gameSaw += text));
            watch("xprop -root -spy _NET_ACTIVE_WINDOW", (text) => (activeWindows += text));
            await until(() => activeWindows, "xprop");
        });
        after(async () => {
            await Promise.all([mira?.leave(), kora?.leave()]);
            await service?.stop();
        });
        const othersWereActive = () => activeWindows.match(/0x\w+/g).some((id) => Number(id) !== Number(game));

        test("the note stands above the game and leaves it the keyboard", async () => {
            await kora.call(mira);
            const [x, y] = await standsAbove(await mira.pexlo.window("call-toast"), "button.primary");
            await picture("note");
            assert.equal(othersWereActive(), false);
            await until(async () => {
                await xdotool(`mousemove ${x} ${y} click 1`);
                return mira.main.invoke("call_is_active", { username: "kora" });
            }, "the answer");
            call = await mira.windowWith(kora);
            await call.see("Voice Connected");
            await call.page.waitForSelector(".speaking");
            await picture("call", kora);
        });

        test("the card stands above the game, and clicks pass through it", async () => {
            await xdotool(`windowactivate --sync ${game}`);
            activeWindows = `0x${Number(game).toString(16)} `;
            const [x, y] = await standsAbove(await mira.pexlo.window("overlay-voice"), ".speaking .avatar");
            gameSaw = "";
            await xdotool(`mousemove ${x} ${y} click 1`);
            await gameGets(/ButtonPress/);
            await picture("card");
            assert.equal(othersWereActive(), false);
        });

        test("keys act once under every lock, and the game still gets the push-to-talk key", async () => {
            await call.evaluate(() => {
                globalThis.actions = [];
                pexloNative.listen("keybind", (action) => actions.push(action));
            });
            gameSaw = "";
            await xdotool("key ctrl+shift+m Num_Lock ctrl+shift+m Caps_Lock ctrl+shift+m Caps_Lock Num_Lock v");
            await gameGets(/KeyRelease[^)]*\), root[^)]*\),\s+state \w+, keycode \d+ \(keysym 0x76/);
            await until(async () => (await call.evaluate("actions")).includes("ptt:up"), "the keys");
            assert.deepEqual(await call.evaluate("actions"), ["mute", "mute", "mute", "ptt:down", "ptt:up"]);
            assert.doesNotMatch(gameSaw, /keysym 0x[46]d,/);
            await call.see("Unmute");
        });

        test("the panel takes the keyboard and gives it back", async () => {
            await xdotool("key alt+m");
            const panel = await mira.pexlo.window("overlay");
            await panel.see("Glimmerhaul");
            const [x, y] = await standsAbove(panel, "textarea");
            await until(() => panel.evaluate("document.hasFocus()"), "the keyboard");
            gameSaw = "";
            await xdotool(`mousemove ${x} ${y} click 1`, "type gg");
            await until(() => panel.evaluate("document.querySelector('textarea').value === 'gg'"), "what was typed");
            const [left, top] = await standsAbove(panel, "[aria-current=true] .avatar"); // whose chat is open already
            await xdotool(`mousemove ${left} ${top} click 1`, "key w p");
            await until(() => panel.evaluate("document.querySelector('textarea').value === 'ggwp'"), "what was typed after it");
            await picture("panel");
            assert.doesNotMatch(gameSaw, /keysym 0x67/);
            assert.equal(await panel.page.$("::-p-text(Deafen)"), null);
            await press(panel, "Unmute");
            await panel.see("Listening");

            await xdotool("key Escape");
            await until(async () => (await xdotool("getwindowfocus")).trim() === game, "the game to have the keyboard");
            await until(() => find("Pexlo.voice"), "the card");
            assert.equal(await find("Pexlo.overlay"), "");

            await xdotool("key alt+m");
            await until(() => find("Pexlo.overlay"), "the panel");
            await until(async () => (await xdotool("getwindowfocus")).trim() !== game, "the panel to have the keyboard");
            await xdotool(`windowactivate ${game}`);
            await until(async () => !(await find("Pexlo.overlay")), "the panel to make way");
        });

        test("clicks reach the game where a message's note was, until the next message", async () => {
            const write = () => mira.main.invoke("notification_test", { kind: "message" });
            await mira.pexlo.notesStay(30);
            await write();
            const note = await mira.pexlo.window("message-toast");
            const [x, y] = await standsAbove(note, ".whole .avatar");
            // The next one's card goes at once, and its window stays.
            await note.evaluate(() => {
                globalThis.patient = setTimeout;
                globalThis.setTimeout = (act) => patient(act);
            });
            await write();
            await note.page.waitForSelector(".toast:not(.shown)");
            gameSaw = "";
            await until(async () => {
                await xdotool(`mousemove ${x} ${y} click 1`);
                return /ButtonPress/.test(gameSaw);
            }, "the game to get a click");
            assert.ok((await mira.pexlo.windows()).includes("message-toast"));

            await note.evaluate(() => void (globalThis.setTimeout = patient));
            await write();
            await note.page.waitForSelector(".toast.shown");
            await until(async () => {
                await xdotool(`mousemove ${x} ${y} click 1`);
                return (await mira.pexlo.windows()).includes("chat-kora");
            }, "the chat");
            await xdotool(`windowactivate --sync ${game}`);
        });

        test("a key hangs up, and the card goes", async () => {
            await xdotool("key F9");
            await Promise.all([mira.isLeftInPeace(), kora.isLeftInPeace()]);
            assert.ok(!(await mira.pexlo.windows()).includes("overlay-voice"));
        });
    });
