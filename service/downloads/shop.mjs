// The shop: what is on offer, who owns it, and each game's signed build.

import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { coverOf } from "../games/games.mjs";
import { checked, listOf, text } from "../server/checks.mjs";
import { anyone, bytes, refuse } from "../server/http.mjs";
import { now } from "../world.mjs";
import { cutIntoPieces, digestOf, signingKey } from "./builds.mjs";

const WEEK = 7 * 24 * 60 * 60 * 1000;
const LEVEL = 1 << 20;

const [publisher, studio, stranger] = [signingKey(), signingKey(), signingKey()];

export const shop = {
    "GET A/store/games": ({ world, me }) => Object.keys(world.state.apps).map((id) => offer(world, me, id)),
    "POST A/store/apps/{app}/claim": claim,
    "GET A/store/apps/{app}/release": forOwners(release),
    "GET A/store/apps/{app}/key": forOwners((world, id) => ({ key: pieceKey(world, id).toString("base64") })),
    "POST A/store/apps/{app}/pieces": forOwners(addresses),
    // Sealed, and so for anyone, as on a server that only stores files.
    "GET S/pieces/{id}": anyone(({ world, path }) =>
        bytes(world.passing.pieces.get(path.id) ?? refuse(404, "There is no such piece."), "application/octet-stream"),
    ),
};

/**
 * Brings out a build. `files` are contents by path, the demonstration's own where there are none; `compress` makes a
 * piece's frame. The rest is for builds that are wrong: `cert`, `doc` and `live` (its build) change what those say,
 * `alter` is given the manifest before it is signed, and `forged` names what a stranger signs: "cert", "doc" or "manifest".
 */
export function publishBuild(world, { app: id, version, files, exe, compress, alter, ...faults }) {
    const app = appOf(world, id);
    app.version = version ?? app.version;
    const manifest = {
        format: 1,
        app: id,
        platform: "linux",
        version: app.version,
        launch: { exe: exe ?? `${id}.exe` },
        files: cutIntoPieces(files ?? filesOf(id, app), pieceKey(world, id), world.passing.pieces, compress),
    };
    alter?.(manifest);
    const content = Buffer.from(JSON.stringify(manifest));
    const size = manifest.files.reduce((sum, file) => sum + file.size, 0);
    world.passing.builds.set(id, { content, size, ...faults });
    return { manifest, manifestSha256: digestOf(content), key: pieceKey(world, id).toString("base64") };
}

const appOf = (world, id) =>
    Object.hasOwn(world.state.apps, id) ? world.state.apps[id] : refuse(404, "The shop does not have this game.");

// The same after a restart, and known to nobody without the shop's key.
const pieceKey = (world, id) =>
    createHash("sha256")
        .update(world.signingKeys.shop.sign(Buffer.from(`pieces of ${id}`)))
        .digest();

function forOwners(answer) {
    return ({ world, me, path, body }) => {
        appOf(world, path.app);
        if (!me.owned.includes(path.app)) refuse(409, "This game is not in your library.");
        return answer(world, path.app, body);
    };
}

function offer(world, me, id) {
    const app = appOf(world, id);
    const game = world.state.games[app.slug];
    return {
        app: id,
        slug: app.slug,
        title: game.title,
        coverUrl: coverOf(world, game),
        version: app.version,
        size: world.passing.builds.get(id)?.size ?? levelsOf(app) * LEVEL,
        pricing: app.pricing,
        owned: me.owned.includes(id),
    };
}

function claim({ world, me, path }) {
    if (appOf(world, path.app).pricing !== "FREE") refuse(409, "This game has to be bought on the web site.");
    if (!me.owned.includes(path.app)) me.owned.push(path.app);
    return offer(world, me, path.app);
}

function release(world, id) {
    if (!world.passing.builds.has(id)) publishBuild(world, { app: id });
    const { content, size, forged, ...changes } = world.passing.builds.get(id);
    const { version } = appOf(world, id);
    const expires = now(Date.now() + WEEK);
    const build = {
        id: `${id}-${version}`,
        version,
        manifestSha256: digestOf(content),
        studioKey: studio.key,
        size,
        ...changes.live,
    };
    const documents = {
        cert: Buffer.from(JSON.stringify({ format: 1, key: publisher.key, expires, ...changes.cert })),
        doc: Buffer.from(JSON.stringify({ format: 1, app: id, seq: world.next(), expires, build, revoked: [], ...changes.doc })),
        manifest: content,
    };
    const signed = (name, signer) => (name === forged ? stranger : signer).sign(documents[name]).toString("base64");
    return {
        ...Object.fromEntries(Object.entries(documents).map(([name, document]) => [name, document.toString("base64")])),
        certSignature: signed("cert", world.signingKeys.shop),
        signature: signed("doc", publisher),
        manifestSignature: signed("manifest", studio),
    };
}

function addresses(world, id, body) {
    const { pieces } = checked(body, { pieces: listOf(text) });
    if (pieces.length > 500) refuse(422, "Ask for at most 500 pieces at once.");
    // So that there is an update to try: a studio brings out its next version as soon as somebody fetches this one.
    const app = appOf(world, id);
    if (app.nextVersion) publishBuild(world, { app: id, version: app.nextVersion });
    delete app.nextVersion;
    return Object.fromEntries(pieces.map((piece) => [piece, `${world.origin}/pieces/${piece}`]));
}

const levelsOf = (app) => app.levels ?? 2;

// From one version to the next, the last level and the notes change.
function filesOf(id, app) {
    const level = (_, number) =>
        createHash("shake128", { outputLength: LEVEL })
            .update(`${id} ${number} ${number === levelsOf(app) - 1 ? app.version : ""}`)
            .digest();
    return {
        [`${id}.exe`]: (program ??= compiledGame()),
        "data/levels.pak": Buffer.concat(Array.from({ length: levelsOf(app) }, level)),
        "notes.txt": `Version ${app.version}\n`,
    };
}

let program;

function compiledGame() {
    const folder = mkdtempSync(join(tmpdir(), "pexlo-game-"));
    try {
        execFileSync("cc", ["-O2", "-o", join(folder, "game"), fileURLToPath(new URL("game.c", import.meta.url)), "-lxcb"]);
        return readFileSync(join(folder, "game"));
    } catch {
        return refuse(404, "There is no build of this game: the service found no C compiler to make one with.");
    } finally {
        rmSync(folder, { recursive: true, force: true });
    }
}
