// The shop: a game is installed, played, updated, repaired and removed; nothing unsigned gets in, and no save is lost.

import assert from "node:assert/strict";
import { execFile, execFileSync } from "node:child_process";
import { createDecipheriv, hkdfSync, randomBytes } from "node:crypto";
import {
    existsSync,
    mkdirSync,
    mkdtempSync,
    readdirSync,
    readFileSync,
    renameSync,
    rmdirSync,
    rmSync,
    utimesSync,
    writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";
import { promisify } from "node:util";

import { startService } from "../service/service.mjs";
import { openDesk, until } from "./driver.mjs";
import { startShopper } from "./shoppers.mjs";

const data = mkdtempSync(join(tmpdir(), "pexlo-shop-"));
let service, desk, pexlo, main, install, games;

async function begin(options) {
    ({ pexlo, main, install } = await startShopper({ service, desk, data, ...options }));
}

before(async () => {
    [service, desk] = await Promise.all([startService(), openDesk({ bus: true, keyring: true })]);
    await begin({ as: "mira" });
    games = (await main.invoke("shop_folder")).replace(/^Z:/, "").replaceAll("\\", "/");
});
after(async () => {
    await pexlo?.stop();
    await desk?.close();
    await service?.stop();
    rmSync(data, { recursive: true, force: true, maxRetries: 5 });
});

const PIECE = "GET S/pieces/{id}";
const TRAM = "lanterntram";
const named = (name) => `[aria-label="${name}"]`;
const fetched = () => service.peer.requests(PIECE).length;
const publish = (build) => service.peer.push({ type: "build", app: TRAM, exe: "run", ...build });
const installed = async (app) => (await main.invoke("shop_rows")).find((row) => row.app === app).installed;
const zstd = (input, ...options) => execFileSync("zstd", ["-q", ...options], { input, maxBuffer: 1 << 26 });
const digests = (app) =>
    execFileSync("sh", ["-c", "find . -type f -exec sha256sum {} + | sort"], { cwd: join(games, app) }).toString();

function assertInstalled({ manifest }) {
    const input = manifest.files.map(({ sha256, path }) => `${sha256}  ${path}\n`).join("");
    execFileSync("sha256sum", ["--check", "--quiet"], { input, cwd: join(games, manifest.app) });
}

test("a link asks first; the game installs, is played, updates by its changed pieces, and leaves its save", async () => {
    const key = "MANUAL:pexlo-store-drumlin";
    await pexlo.again("pexlo://store/install/drumlin/");
    await main.see("Install Drumlin?");
    assert.equal(service.peer.requests("POST A/store/apps/{app}/claim").length, 0);
    await main.click("dialog footer .primary");
    await main.click(named("Play Drumlin"));
    await until(() => existsSync(join(games, "drumlin/saves/visits.txt")), "the save");
    await until(async () => (await main.invoke("app_state")).playing?.key === key, "the game to be counted");
    assert.match(await install("drumlin"), /is running/);
    await assert.rejects(main.invoke("shop_uninstall", { app: "drumlin" }), /is running/);
    await main.invoke("stop_game", { key, force: true });
    await until(async () => !(await main.invoke("app_state")).playing, "the game's end");

    const first = fetched();
    await main.click(named("Update Drumlin"));
    await main.see("Version 1.2.0 is installed");
    assert.equal(fetched() - first, 2, "the last level and the notes");
    assert.ok(service.peer.requests(PIECE).every(({ by }) => by === null));
    await main.seeAfter(() => pexlo.again("pexlo://store/install/drumlin"), "Drumlin is installed already");

    await main.click(named("More: Drumlin"));
    await main.click("[role=menu] ::-p-text(Remove)");
    await main.seeAfter(() => main.click("dialog footer .danger"), "Drumlin was removed");
    assert.deepEqual(readdirSync(games, { recursive: true }).sort(), ["drumlin", "drumlin/saves", "drumlin/saves/visits.txt"]);
    await assert.rejects(main.invoke("play_game", { key }), /not installed/);
    const isListed = async () => (await main.invoke("library_local")).some((game) => game.key === key && game.installed);
    await until(async () => !(await isListed()), "the library to know");
});

test("an update and a removal take what the build brought, and leave what the player made", async () => {
    const app = "loworbitbakery";
    const bring = (version, files) => {
        const program = { "start.sh": "#!/bin/sh\n./bin/touch started\n", "bin/touch": readFileSync("/usr/bin/touch") };
        publish({ app, version, exe: "start.sh", files: { ...program, ...files } });
    };
    const present = () => readdirSync(join(games, app), { recursive: true }).sort();
    await main.invoke("shop_claim", { app });
    bring("1", { "settings.ini": "music=on", "plugins/old.so": "1", "data/map": "1" });
    assert.equal(await install(app), null);
    await main.invoke("shop_play", { app });
    await until(() => existsSync(join(games, app, "started")), "the program that the script starts");
    writeFileSync(join(games, app, "settings.ini"), "music=no");

    // A service that is busy and a line that breaks off hold a download up, and do not end it.
    bring("2", { "settings.ini": "music=yes", "data/map": "2" });
    service.peer.script({ on: "POST A/store/apps/{app}/pieces", status: 503 });
    service.peer.script({ on: PIECE, status: 200, body: "x".repeat(20), cut: 10 });
    assert.equal(await install(app), null);
    assert.deepEqual(present(), ["bin", "bin/touch", "data", "data/map", "settings.ini", "start.sh", "started"]);
    assert.equal(readFileSync(join(games, app, "settings.ini"), "utf8"), "music=no");

    // The disk is away: its folder is gone, or an empty one stands in its place.
    renameSync(games, `${games}.away`);
    for (const prepare of [() => {}, () => mkdirSync(games)]) {
        prepare();
        await assert.rejects(main.invoke("shop_uninstall", { app }), /The disk for this game is not there/);
        assert.match(await install(app), /The disk for this game is not there/);
    }
    rmdirSync(games);
    renameSync(`${games}.away`, games);

    await main.invoke("shop_uninstall", { app });
    assert.deepEqual(present(), ["settings.ini", "started"]);
    assert.equal(await install(app), null);
    assert.equal(readFileSync(join(games, app, "settings.ini"), "utf8"), "music=no");
    rmSync(join(games, app), { recursive: true });
    assert.equal(await main.invoke("shop_uninstall", { app }), 0);
    assert.equal(await installed(app), null);
});

test("an update, a repair and a removal lose nothing that the player changed", async () => {
    const app = "loworbitbakery";
    const large = (text) => text.repeat(300_000);
    const bring = (version, files) =>
        publish({ app, version, exe: "run", files: { run: "#!", "same.pak": large("same"), ...files } });
    const play = (...changed) => changed.forEach((name) => writeFileSync(join(games, app, name), "mine", { flag: "r+" }));
    const beginnings = (folder) =>
        Object.fromEntries(
            readdirSync(join(games, folder)).map((name) => [name, readFileSync(join(games, folder, name), "utf8").slice(0, 4)]),
        );

    bring("1", { "data.pak": large("old!"), settings: "old!" });
    assert.equal(await install(app), null);
    play("data.pak", "same.pak", "settings");
    bring("2", { "data.pak": large("new!"), settings: "new!" });
    assert.equal(await install(app), null);
    assert.deepEqual(beginnings(app), { run: "#!", "data.pak": "new!", "same.pak": "mine", settings: "mine" });
    assert.deepEqual(beginnings(`${app} (old files)`), { "data.pak": "mine" });

    // "Update" stands there also where the list only writes the version otherwise.
    assert.equal(await install(app), null);
    assert.deepEqual(beginnings(app), { run: "#!", "data.pak": "new!", "same.pak": "mine", settings: "mine" });
    assert.equal(await install(app, true), null);
    assert.deepEqual(beginnings(app), { run: "#!", "data.pak": "new!", "same.pak": "same", settings: "new!" });
    assert.deepEqual(beginnings(`${app} (old files 2)`), { "same.pak": "mine", settings: "mine" });

    play("same.pak", "settings");
    bring("3", { "data.pak": large("new!"), settings: "new!", added: "3" });
    assert.equal(await install(app, true), null, "a repair that brings a new version");
    assert.deepEqual(beginnings(app), { run: "#!", "data.pak": "new!", "same.pak": "same", settings: "new!", added: "3" });
    assert.deepEqual(beginnings(`${app} (old files 3)`), { "same.pak": "mine", settings: "mine" });

    // The player found another way to start the game than Pexlo's, which waits for the service meanwhile.
    rmSync(join(games, app, "run"));
    service.peer.script({ on: PIECE, status: 503, times: 2 });
    const before = fetched();
    const repaired = install(app, true);
    await until(() => fetched() > before, "the download");
    play("settings");
    assert.equal(await repaired, null);

    play("data.pak");
    await main.invoke("shop_uninstall", { app });
    assert.deepEqual(beginnings(app), { "data.pak": "mine", settings: "mine" });
    for (const folder of readdirSync(games).filter((name) => name.startsWith(app)))
        rmSync(join(games, folder), { recursive: true });
});

test("a game whose disk is gone leaves the list, and comes back with what the player changed", async () => {
    const app = "loworbitbakery";
    const settings = join(games, app, "settings");
    publish({ app, exe: "run", files: { run: "#!", settings: "theirs" } });
    assert.equal(await install(app), null);
    writeFileSync(settings, "mine");
    renameSync(games, `${games}.away`);
    await assert.rejects(main.invoke("shop_play", { app }), /The disk for this game is not there/);

    await main.click(named("More: Low Orbit Bakery"));
    await main.click("[role=menu] ::-p-text(Remove)");
    await main.click("dialog footer .danger");
    await main.see("Take Low Orbit Bakery off the list?");
    renameSync(`${games}.away`, games); // while the question stands, which says that the files stay
    await main.seeAfter(() => main.click("dialog footer .danger"), "Low Orbit Bakery is off the list");
    assert.equal(await installed(app), null);
    assert.ok(existsSync(join(games, app, "run")));
    assert.equal(await install(app), null);
    assert.equal(readFileSync(settings, "utf8"), "mine");

    renameSync(games, `${games}.away`); // and never comes back
    assert.equal(await main.invoke("shop_uninstall", { app, withoutDisk: true }), 0);
    assert.equal(await install(app), null);
    assert.equal(readFileSync(settings, "utf8"), "theirs");
    await main.invoke("shop_uninstall", { app });
    rmSync(`${games}.away/${app}`, { recursive: true });
    renameSync(`${games}.away`, games);
});

test("an id that could leave its folder is refused", async () => {
    for (const command of ["shop_claim", "shop_install", "shop_play", "shop_uninstall"])
        for (const app of ["a/../../x", "..", "", "a".repeat(65)])
            await assert.rejects(main.invoke(command, { app }), /^rejected:400$/);
});

test("the zstd tool opens the service's pieces, Pexlo opens its frames, and a repair fetches what is damaged", async () => {
    await main.invoke("shop_claim", { app: TRAM });
    const map = randomBytes(1_500_000).toString("hex");
    const { key, manifest } = publish({ files: { run: map } });
    const [{ id, size }] = manifest.files[0].chunks;
    const address = `${service.origin}/pieces/${id}`;
    const piece = await promisify(execFile)("curl", ["-s", "--cacert", service.ca, address], {
        encoding: null,
        maxBuffer: 1 << 26,
    });
    assert.equal(zstd(unseal(key, id, piece.stdout), "-d").toString(), map.slice(0, size));

    const build = publish({ files: { run: "1", "data/map": map, "data/empty": "" }, compress: (content) => zstd(content) });
    assert.equal(await install(TRAM), null);
    assertInstalled(build);

    writeFileSync(join(games, TRAM, "data/map"), "damage", { flag: "r+" });
    rmSync(join(games, TRAM, "run"));
    writeFileSync(join(games, TRAM, "data/save"), "level 9");
    const before = fetched();
    assert.equal(await install(TRAM, true), null);
    assertInstalled(build);
    assert.equal(fetched() - before, 2);
    rmSync(join(games, `${TRAM} (old files)`), { recursive: true }); // the damaged one
});

function unseal(key, id, piece) {
    const sealing = Buffer.from(hkdfSync("sha256", Buffer.from(key, "base64"), "", "pexlo-store-seal-v1", 32));
    const cipher = createDecipheriv("chacha20-poly1305", sealing, piece.subarray(0, 12), { authTagLength: 16 });
    cipher.setAAD(Buffer.from(id, "hex")).setAuthTag(piece.subarray(-16));
    return Buffer.concat([cipher.update(piece.subarray(12, -16)), cipher.final()]);
}

// 4 GiB, as blocks that repeat one byte.
const bomb = () => Buffer.from(`28b52ffd0038${"02001000".repeat(32767)}03001000`, "hex");

test("a build that is wrong in any way is refused, and what is installed stands", async () => {
    const [before, version] = [digests(TRAM), await installed(TRAM)];
    const past = { expires: "2020-01-01T00:00:00Z" };
    const cases = [
        [{ forged: "cert" }, /signature is not right/],
        [{ forged: "doc" }, /signature is not right/],
        [{ forged: "manifest" }, /signature is not right/],
        [{ cert: past }, /expired/],
        [{ doc: past }, /expired/],
        [{ doc: { seq: 1 } }, /older release/],
        [{ doc: { app: "drumlin" } }, /another game/],
        [{ doc: { build: null } }, /no version/],
        [{ live: { manifestSha256: "0".repeat(64) } }, /signature is not right/],
        [{ alter: (manifest) => (manifest.platform = "phone") }, /not made for this PC/],
        [{ alter: ({ files }) => (files[0].sha256 = "0".repeat(64)) }, /not what its studio signed/],
        [{ alter: ({ files }) => files[0].chunks[0].stored-- }, /came damaged/],
        [{ files: { run: "2", "../outside": "x" } }, /outside its folder/],
        [{ compress: bomb }, /came damaged/],
        [{ compress: (content) => zstd(Buffer.from(content).reverse()) }, /came damaged/],
    ];
    for (const [fault, sentence] of cases) {
        publish({ version: "9.0.0", files: { run: randomBytes(64) }, ...fault });
        assert.match(await install(TRAM), sentence);
    }
    const { manifest } = publish({ files: { run: "3" } });
    const body = { [manifest.files[0].chunks[0].id]: service.origin.replace("https", "http") };
    service.peer.script({ on: "POST A/store/apps/{app}/pieces", status: 200, body });
    assert.match(await install(TRAM), /no safe address/);

    assert.equal(digests(TRAM), before);
    assert.equal(await installed(TRAM), version);
    assert.deepEqual(readdirSync(games).sort(), [`.${TRAM}.pieces`, "drumlin", TRAM]);
});

test("a withdrawn build is neither installed nor started", async () => {
    const { manifestSha256 } = publish({ files: { run: "4" } });
    assert.equal(await install(TRAM), null);
    publish({ files: { run: "4" }, doc: { revoked: [manifestSha256] } });
    assert.match(await install(TRAM), /withdrew .* did not install/);
    await assert.rejects(main.invoke("shop_play", { app: TRAM }), /withdrew .* did not start/);
});

test("after a stop and after a kill, the next try goes on where the download was", async () => {
    const before = digests(TRAM);
    const build = publish({ version: "10.0.0", files: { run: randomBytes(6 << 20) } });
    const kept = () => readdirSync(join(games, `.${TRAM}.pieces`)).filter((name) => !name.endsWith(".part"));
    mkdirSync(join(games, `.${TRAM}.pieces`));

    service.peer.script({ on: PIECE, delay: 600_000, times: 2 });
    const stopped = install(TRAM);
    await until(() => kept().length === 4, "the pieces that are not held up");
    await assert.rejects(main.invoke("shop_play", { app: TRAM }), /being installed/);
    await assert.rejects(main.invoke("shop_install", { app: "drumlin" }), /Another game/);
    await main.invoke("shop_stop");
    assert.equal(await stopped, "said:The installation was stopped.");

    service.peer.script({ on: PIECE, delay: 600_000 });
    await main.invoke("shop_install", { app: TRAM });
    await until(() => kept().length === 5, "one more piece");
    await pexlo.kill();
    assert.equal(digests(TRAM), before);

    writeFileSync(join(games, `.${TRAM}.pieces`, kept()[0]), "damage");
    // What other installations left behind, that were given up.
    const left = [".drumlin.new", ".drumlin.pieces"].map((name) => join(games, name));
    for (const folder of left) mkdirSync(folder);
    utimesSync(left[1], 0, Date.now() / 1000 - 30 * 24 * 3600);
    await begin({ args: ["pexlo://store/install/loworbitbakery"] });
    await main.see("Install Low Orbit Bakery?");
    await until(() => !left.some(existsSync), "the tidying");
    const first = fetched();
    assert.equal(await install(TRAM), null);
    assert.equal(fetched() - first, 2, "the missing piece and the damaged one");
    assertInstalled(build);
    assert.equal(readFileSync(join(games, TRAM, "data/save"), "utf8"), "level 9");
});

test("a window that is opened by a link to what is being installed shows that, also without the service", async () => {
    service.peer.script({ on: PIECE, delay: 600_000, times: 10 });
    await main.invoke("shop_claim", { app: "drumlin" });
    await main.invoke("shop_rows"); // the program knows the offers by now
    await main.invoke("shop_install", { app: "drumlin" });
    await main.invoke("window_control", { action: "close" }).catch(() => {}); // the page goes with its window
    await until(async () => !(await pexlo.windows()).includes("main"), "the window to close");
    service.peer.script({ on: "GET A/store/games", status: 502, times: 100 });
    service.peer.script({ on: "GET A/app/messages/inbox", delay: 600_000 }); // the window waits for it with much else
    await pexlo.again("pexlo://store/install/drumlin");
    main = await pexlo.window("main");
    await main.seeAfter(() => main.click("text=Stop"), "The installation was stopped.");
    assert.equal(await main.page.$("dialog[open]"), null);
});
