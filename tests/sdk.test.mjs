// Games talk to Pexlo: the player's consent, what follows from it, and games that misbehave. PEXLO_PICTURES names a
// folder for a picture of the question.

import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, afterEach, before, describe, test } from "node:test";

import { startService } from "../service/service.mjs";
import { press } from "./callers.mjs";
import { clockIn, openStudio } from "./clips/studio.mjs";
import { laySamplePc, openDesk, start, until } from "./driver.mjs";
import { frameOf, hello, openGame, requestOf, socketOf } from "./sdk_game.mjs";
import { within } from "./waiting.mjs";

// The window that asks about this game; an earlier one may still be on its way out.
const questionAbout = (pexlo, title) =>
    until(async () => {
        const window = await pexlo.window("sdk-consent");
        const shown = await window.evaluate(() => document.querySelector("h1")?.textContent).catch(() => null);
        return shown === title && window;
    }, `the question about ${title}`);

describe("games on the socket", () => {
    const home = mkdtempSync(join(tmpdir(), "pexlo-sdk-"));
    const pc = join(home, "pc");
    const games = [];
    let service, desk, pexlo, main;

    async function begin() {
        pexlo = await start({ service, desk, pc, data: home });
        main = await pexlo.window("main");
    }
    async function open() {
        games.push(await until(() => openGame(pexlo).catch(() => null), "the socket"));
        return games.at(-1);
    }
    // Pexlo may not have noticed yet that others have left.
    const connected = (app, scopes) =>
        until(async () => {
            const game = await open();
            const reply = await game.ask("CONNECT", hello(app, scopes));
            assert.doesNotMatch(reply, /^error/);
            return reply !== "closed" && game;
        }, "a session");
    const noQuestion = () => until(async () => !(await pexlo.windows()).includes("sdk-consent"), "the question to go");
    const sent = (name) => service.peer.requests(name).map(({ body }) => body);
    const grants = () => service.peer.requests("PUT A/sdk/apps/{app}/grant").map(({ path }) => path.split("/").at(-2));
    const friendsSee = (line) =>
        until(() => {
            const last = sent("POST A/presence").at(-1);
            return (last?.sdk?.line ?? null) === line && (last ?? {});
        }, `the line ${line}`);

    before(async () => {
        laySamplePc(pc);
        [service, desk] = await Promise.all([startService(), openDesk({ size: "1280x720" })]);
        await begin();
        await pexlo.signIn("mira");
        await main.invoke("settings_set", { settings: { onboarded: true } }); // until then, friends see nothing
    });
    afterEach(() => games.splice(0).forEach((game) => game.leave()));
    after(async () => {
        await pexlo?.stop();
        await service?.stop();
        await desk?.close();
        rmSync(home, { recursive: true, force: true, maxRetries: 5 });
    });

    test('after "Not now" nothing reaches the service', async () => {
        const game = await open();
        const reply = game.ask("CONNECT", hello("drumlin"));
        await press(await questionAbout(pexlo, "Drumlin"), "Not now");
        assert.equal(await reply, "");
        for (const [method, what] of [
            ["SET_PRESENCE", "presence"],
            ["CLEAR_PRESENCE", "presence"],
            ["UNLOCK_ACHIEVEMENT", "achievements"],
            ["MARK_MOMENT", "moments"],
            ["GET_TICKET", "this game"],
        ])
            assert.equal(await game.ask(method, Buffer.from([255])), `error: the player has not allowed ${what}`);
        assert.deepEqual([grants(), sent("POST A/sdk/apps/{app}/tickets")], [[], []]);
        await noQuestion();
    });

    test("questions wait their turn, leave with their games, and a closed window refuses", async () => {
        const [first, second, third] = [await open(), await open(), await open()];
        const looked = (app) => service.peer.requests("GET A/sdk/apps/{app}").some(({ path }) => path.endsWith(app));
        void first.ask("CONNECT", hello("drumlin"));
        await questionAbout(pexlo, "Drumlin");
        const allowed = second.ask("CONNECT", hello("lanterntram"));
        await until(() => looked("lanterntram"), "the second game");
        assert.equal((await (await pexlo.window("sdk-consent")).invoke("sdk_consent_ask")).app, "drumlin");

        first.leave();
        const window = await questionAbout(pexlo, "Lantern Tram");
        const refused = third.ask("CONNECT", hello("loworbitbakery"));
        await until(() => looked("loworbitbakery"), "the third game");
        // A double click is one answer.
        await window.evaluate(() => {
            setTimeout(() => [1, 2].forEach(() => pexloNative.invoke("sdk_consent_answer", { allow: true })));
        });
        assert.match(await allowed, /presence/);
        const last = await questionAbout(pexlo, "Low Orbit Bakery");
        await last.evaluate(() => void setTimeout(() => pexloNative.invoke("window_control", { action: "close" })));
        assert.equal(await refused, "");
        assert.deepEqual(grants(), ["lanterntram"]);
        await noQuestion();
    });

    test('after "Allow" come the line, the achievement and the ticket, and no second question', async () => {
        const game = await open();
        const reply = game.ask("CONNECT", hello("drumlin", ["achievements", "flying", "presence"]));
        await press(await questionAbout(pexlo, "Drumlin"), "Allow");
        assert.match(await reply, /^scopes: "presence" scopes: "achievements" player_id: "drumlin-.+"$/);
        assert.deepEqual(sent("PUT A/sdk/apps/{app}/grant").at(-1), {
            environment: "live",
            modules: ["presence", "achievements", "moments"],
        });

        const params = `params { key: "wave" value { number: 3 } } params { key: "map" value { text: "Fjörd" } }`;
        const line = `Defending ${"ö".repeat(118)}`;
        const odd = line.replace(" ", "\\n\u202e\u2066");
        assert.equal(await game.ask("SET_PRESENCE", `line: "${odd}${"!".repeat(60_000)}" ${params}`), "");
        const { displayName, sdk } = await friendsSee(line);
        assert.deepEqual([displayName, sdk.app, sdk.params], ["Drumlin", "drumlin", { wave: 3, map: "Fjörd" }]);
        assert.match(await game.ask("GET_TICKET"), /^ticket: "[\w-]{43}" expires_at: "20.+"$/);
        for (const [method, payload, expected] of [
            ["UNLOCK_ACHIEVEMENT", `achievement: "first-steps"`, "unlocked: true first_time: true"],
            ["UNLOCK_ACHIEVEMENT", `achievement: "first-steps"`, "unlocked: true"],
            ["UNLOCK_ACHIEVEMENT", `achievement: "../tickets"`, "error: said:There is no such achievement."],
            ["MARK_MOMENT", "importance: 3", "error: the player has not allowed moments"],
            ["SET_PRESENCE", Buffer.from([10, 2, 0xc3, 0x28]), "error: not a SetPresenceRequest"],
            ["CONNECT", hello("lanterntram"), "error: already connected"],
            [99, undefined, "error: unknown method"],
        ])
            assert.equal(await game.ask(method, payload), expected);

        // Whoever leaves takes only their own line.
        const next = await connected("lanterntram");
        await next.ask("SET_PRESENCE", `line: "Night shift"`);
        assert.equal(await game.ask("CLEAR_PRESENCE"), "");
        game.leave();
        await friendsSee("Night shift");
        assert.equal(await next.ask("MARK_MOMENT", "importance: 3"), "", "accepted without a recorder");
        await next.ask("CLEAR_PRESENCE");
        await friendsSee(null);
    });

    test("the sample game's line stands beside the game being played, until it is killed", async () => {
        const program = join(pc, "drive_d/XboxGames/Umbra Kart League/Content/Umbra Kart League.exe");
        const game = desk.spawn(program, [], { env: { XDG_RUNTIME_DIR: join(home, "runtime") } });
        const question = await questionAbout(pexlo, "Umbra Kart League");
        if (process.env.PEXLO_PICTURES) await desk.picture(`${process.env.PEXLO_PICTURES}/consent.png`);
        await press(question, "Allow");
        await until(
            () => sent("POST A/presence").some(({ source, sdk }) => source === "XBOX" && sdk?.line.startsWith("Racing · lap")),
            "the line beside the game",
        );
        const { key } = (await main.invoke("app_state")).playing;
        game.kill("SIGKILL");
        await friendsSee(null);

        // Hidden, it is not shown either before it counts as being played.
        await until(async () => !(await main.invoke("app_state")).playing, "the game's end");
        await main.invoke("activity_show", { key, on: false });
        const earlier = sent("POST A/presence").length;
        const again = desk.spawn(program, [], { env: { XDG_RUNTIME_DIR: join(home, "runtime") } });
        await until(async () => (await main.invoke("app_state")).playing, "the game to be counted");
        again.kill("SIGKILL");
        await until(async () => !(await main.invoke("app_state")).playing, "its second end");
        const shown = sent("POST A/presence").slice(earlier);
        assert.deepEqual([shown.length > 0, shown.filter(({ clear }) => !clear)], [true, []]);
        await main.invoke("activity_show", { key, on: true });
    });

    test("a game that misbehaves costs its own connection", async () => {
        assert.equal(statSync(socketOf(pexlo)).mode & 0o777, 0o600);
        const bystander = await connected("drumlin");
        const connecting = requestOf(1, "CONNECT", hello("drumlin"));
        const deaf = await connected("drumlin");
        deaf.socket.pause().write(Buffer.concat(Array(500_000).fill(requestOf(1, "NONE"))));
        for (const [what, bytes] of Object.entries({
            "4 GiB": Buffer.from([255, 255, 255, 255]),
            "a byte too long": Buffer.from([1, 0, 1, 0]),
            noise: frameOf(createHash("sha512").update("noise").digest()),
            "no CONNECT first": requestOf(1, "GET_TICKET"),
            "half a frame": connecting.subarray(0, 20),
        })) {
            const game = await open();
            game.socket.write(bytes);
            assert.equal(await bystander.ask("CLEAR_PRESENCE"), "", what);
            assert.equal(await game.closed(), 0, what);
        }
        await deaf.closed();
        for (const [app, error] of [
            ["a/../../x", "rejected:400"],
            ["nobodys", "said:There is no such game."],
        ]) {
            const game = await open();
            assert.equal(await game.ask("CONNECT", hello(app)), `error: ${error}`);
            await game.closed();
        }

        for (let count = 1; count < 16; count++) await connected("drumlin");
        assert.equal(await (await open()).ask("CONNECT", hello("drumlin")), "closed");
        assert.equal(await bystander.ask("CLEAR_PRESENCE"), "");
    });

    test("the socket answers after a crash, and an open question does not hold up the end", async () => {
        await pexlo.kill();
        await begin();
        await connected("drumlin");
        const reply = (await open()).ask("CONNECT", hello("loworbitbakery"));
        await questionAbout(pexlo, "Low Orbit Bakery");
        assert.equal(await pexlo.stop(), 0);
        assert.doesNotMatch(await reply, /scopes/);
    });

    test("signing out ends every session and its question", async () => {
        await begin();
        const game = await connected("drumlin");
        const reply = (await open()).ask("CONNECT", hello("loworbitbakery"));
        await questionAbout(pexlo, "Low Orbit Bakery");
        await main.invoke("unpair");
        await game.closed();
        assert.equal(await reply, "closed");
        await noQuestion();
        assert.equal(await (await open()).ask("CONNECT", hello("drumlin")), "error: unpaired");
    });
});

test("a moment's clip holds just what was asked for, with its marker on the moment's own picture", async (context) => {
    const studio = await openStudio({ size: "320x240", sound: false, env: { LANGUAGE: "sk" } });
    context.after(studio.close);
    await studio.main.invoke("clips_recorder_install");
    await studio.record();
    const game = await openGame(studio.pexlo);
    context.after(game.leave);
    const reply = game.ask("CONNECT", hello("drumlin"));
    await press(await questionAbout(studio.pexlo, "Drumlin"), "Allow");
    await reply;
    await studio.buffered(6);

    const [happened, counter] = [Date.now(), process.hrtime.bigint()];
    const titles = `title { key: "en" value: "Ace" } title { key: "cs" value: "Eso" }`;
    const mark = (importance, [before, after]) =>
        game.ask(
            "MARK_MOMENT",
            `importance: ${importance} qpc: ${counter} before_ms: ${before * 1000} after_ms: ${after * 1000} ${titles} game_name: "Drumlin"`,
        );
    assert.equal(await mark(2, [1, 1]), "");
    for (const seconds of [
        [1, 1],
        [5, 3],
    ]) {
        const saved = studio.main.next("clips:new");
        await studio.state(); // it listens by now
        assert.equal(await mark(3, seconds), "accepted: true");
        const file = await studio.fileOf(await within(saved, "the clip"));
        const [marker] = JSON.parse(readFileSync(`${file}.pexlo.json`, "utf8")).markers;
        assert.equal(marker.title, "Eso");
        const clock = await clockIn(file);
        const shown = [clock[0], clock[Math.round(marker.at * 30)], clock.at(-1)].map((time) => time - happened);
        const wanted = [-seconds[0] * 1000, 0, seconds[1] * 1000];
        context.diagnostic(`${shown} ms from the moment, where ${wanted} were asked for.`);
        assert.ok(
            shown.every((time, i) => Math.abs(time - wanted[i]) < 500),
            `${shown}`,
        );
    }
});
