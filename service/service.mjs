// The Pexlo service, as much of it as the program talks to, on this machine and in this process.

import { once } from "node:events";
import { createSecureServer } from "node:http2";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { account } from "./account/account.mjs";
import { calls } from "./chat/calls.mjs";
import { certificatesIn } from "./server/certificates.mjs";
import { communities } from "./chat/communities.mjs";
import { components } from "./downloads/components.mjs";
import { devices } from "./account/devices.mjs";
import { encryption } from "./e2e/encryption.mjs";
import { friends } from "./people/friends.mjs";
import { games } from "./games/games.mjs";
import { breakOff, page, readBody, readJson, Refusal, refusalAnswer, refuse, Routes, send } from "./server/http.mjs";
import { library } from "./games/library.mjs";
import { liven } from "./peer/life.mjs";
import { links } from "./account/links.mjs";
import { messages } from "./chat/messages.mjs";
import { signingKeysIn } from "./downloads/keys.mjs";
import { modules } from "./downloads/modules.mjs";
import { notifications } from "./people/notifications.mjs";
import { elsewherePage } from "./account/pages.mjs";
import { pairing } from "./account/pairing.mjs";
import { viewer } from "./account/viewer.mjs";
import { Peer, peerRoutes } from "./peer/peer.mjs";
import { people } from "./people/people.mjs";
import { previews } from "./chat/previews.mjs";
import { sdk } from "./games/sdk.mjs";
import { shop } from "./downloads/shop.mjs";
import { staff } from "./account/staff.mjs";
import { taste } from "./games/taste.mjs";
import { updates } from "./downloads/updates.mjs";
import { vault } from "./e2e/vault.mjs";
import { wishlist } from "./games/wishlist.mjs";
import { now, World } from "./world.mjs";

const routes = new Routes(
    pairing,
    viewer,
    links,
    devices,
    people,
    account,
    games,
    library,
    friends,
    taste,
    wishlist,
    messages,
    calls,
    previews,
    notifications,
    communities,
    encryption,
    vault,
    staff,
    shop,
    sdk,
    modules,
    components,
    updates,
    peerRoutes,
);

/**
 * Starts a service. With a `data` folder it remembers everything over restarts, `fresh` starts that folder anew.
 * Its `peer` is the other side of every conversation: see README.md. When it is `lively`, the people who live in it
 * play, answer and decline calls by themselves; tests have them under control.
 */
export async function startService({ address = "127.0.0.1", port = 0, data = null, fresh = false, lively = false } = {}) {
    const folder = data && resolve(data);
    const world = new World(folder, { fresh });
    const keys = folder ?? mkdtempSync(join(tmpdir(), "pexlo-service-"));
    const { key, cert, ca } = certificatesIn(keys, address);
    world.signingKeys = signingKeysIn(keys);
    const peer = new Peer(world);
    // Files are sent whole, and what waits to be sent counts as the connection's memory, in megabytes.
    const server = createSecureServer({ key, cert, allowHTTP1: true, maxSessionMemory: 1024 }, (request, response) => {
        answer({ world, peer, lively, request, response }).catch((fault) => {
            console.error(fault);
            breakOff(response);
        });
    });
    Object.assign(server, { keepAliveTimeout: 65_000, requestTimeout: 0 }); // of HTTP/1.1
    const connections = new Set();
    server.on("secureConnection", (connection) => {
        connections.add(connection);
        connection.on("close", () => connections.delete(connection));
    });
    server.listen(port, address);
    await once(server, "listening");
    world.origin = `https://${address === "127.0.0.1" ? "localhost" : address}:${server.address().port}`;

    const rest = lively ? liven(world) : () => {};

    return {
        origin: world.origin,
        ca,
        signingKeys: world.signingKeys,
        peer,
        async stop() {
            rest();
            const closed = once(server, "close");
            server.close();
            for (const connection of connections) connection.destroy();
            await closed;
            world.save();
            if (!folder) rmSync(keys, { recursive: true, force: true });
        },
    };
}

async function answer({ world, peer, lively, request, response }) {
    const url = new URL(request.url, world.origin);
    const leaving = new AbortController();
    response.on("close", () => leaving.abort());
    const call = {
        world,
        peer,
        request,
        query: url.searchParams,
        headers: request.headers,
        gone: leaving.signal,
        device: deviceOf(world, request.headers),
        me: null,
        body: null,
        path: {},
    };
    let seen = null;
    let result;
    try {
        const raw = await readBody(request);
        call.body = /^application\/json\b/.test(request.headers["content-type"] ?? "") ? readJson(raw) : raw;
        if (!url.pathname.startsWith("/_peer/")) seen = peer.saw(call, url.pathname);
        const own = () => ask(call, request.method, url.pathname);
        result = await (seen ? peer.answer(seen, response, own) : own());
    } catch (fault) {
        if (leaving.signal.aborted) return;
        if (!(fault instanceof Refusal)) console.error(fault);
        const refusal = fault instanceof Refusal ? fault : new Refusal(500, "The service made a mistake.");
        // Whoever works on the program wants to know what was wrong with its request.
        if (lively && [400, 422].includes(refusal.status))
            console.error(`${refusal.status} ${request.method} ${url.pathname}: ${refusal.message}`);
        if (seen) seen.refusal = refusal.message;
        result = refusalAnswer(refusal);
    }
    send(response, result);
    if (seen) seen.status = response.statusCode;
}

async function ask(call, method, path) {
    const route = routes.find(method, path);
    if (!route)
        return method === "GET" && !/^\/(api|_peer|pictures)\//.test(path)
            ? page(elsewherePage(path))
            : refuse(404, "There is nothing here.");
    if (!route.answer.open && !call.device) refuse(401, "This PC is not signed in.");
    call.path = route.path;
    if (call.device) {
        call.me = call.world.account(call.device.username);
        call.device.seenAt = now();
    }
    const result = await route.answer(call);
    if (method !== "GET") call.world.changed();
    return result;
}

function deviceOf(world, { authorization }) {
    const token = /^Bearer (.+)$/.exec(authorization ?? "")?.[1];
    return token ? world.device(token) : null;
}
