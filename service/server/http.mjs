// Requests in, answers out: which function answers which path, who is asking, and how failures are told.

import { constants } from "node:http2";

/**
 * An answer other than 200 with JSON. A topic returns one, or a plain value that is sent as JSON;
 * nothing at all is 204.
 */
export class Answer {
    constructor(status, { type = "application/octet-stream", body = null, headers = {} } = {}) {
        Object.assign(this, { status, type, body, headers });
    }
}

export const bytes = (body, type, headers) => new Answer(200, { body, type, headers });
export const page = (html) =>
    new Answer(200, { body: html, type: "text/html; charset=utf-8", headers: { "cache-control": "no-store" } });
export const elsewhere = (location) => new Answer(303, { headers: { location } });

/** What a request cannot have, with the sentence that the program shows for it. */
export class Refusal extends Error {
    constructor(status, message) {
        super(message);
        this.status = status;
    }
}

export function refuse(status, message) {
    throw new Refusal(status, message);
}

/** Marks a function that answers requests without a device's token. */
export function anyone(answer) {
    answer.open = true;
    return answer;
}

/** Waits for what `look` finds, woken by a bell. A device that is signed out meanwhile hears so at once. */
export async function hold({ world, device, gone }, bell, seconds, look) {
    const signedOut = () => !world.state.devices.includes(device);
    const found = await world.bells.until(bell, seconds, gone, () => signedOut() || look());
    return signedOut() ? refuse(401, "This PC is not signed in.") : found;
}

const prefixes = { A: "/api/v1/desktop", W: "/api/v1", S: "" };

/** Whether a request is the one meant by a name such as "GET A/app/games/{slug}". */
export function isNamed(name, method, path) {
    const route = partsOf(name);
    const parts = path.split("/");
    return route.method === method && route.parts.length === parts.length && matched(route.parts, parts) !== null;
}

/**
 * The table of everything the service answers. Topics name their requests as in "GET A/app/games/{slug}":
 * A stands for the desktop interface, W for the one that the web site shares, S for the site's own pages.
 */
export class Routes {
    #bySize = new Map();

    constructor(...topics) {
        for (const topic of topics) {
            for (const [name, answer] of Object.entries(topic)) this.#add(name, answer);
        }
    }

    find(method, path) {
        const parts = path.split("/");
        let others = false;
        for (const route of this.#bySize.get(parts.length) ?? []) {
            const found = matched(route.parts, parts);
            if (!found) continue;
            if (route.method === method) return { answer: route.answer, path: found };
            others = true;
        }
        return others ? refuse(405, `${method} is not possible here.`) : null;
    }

    #add(name, answer) {
        const { method, parts } = partsOf(name);
        const same = this.#bySize.get(parts.length) ?? [];
        same.push({ method, parts, answer });
        // "/friends" is asked before "/{name}".
        same.sort((a, b) => placeholders(a) - placeholders(b));
        this.#bySize.set(parts.length, same);
    }
}

export async function readBody(request, limit = 110 * 1024 * 1024) {
    const pieces = [];
    let size = 0;
    for await (const piece of request) {
        size += piece.length;
        if (size <= limit) pieces.push(piece); // The rest is read and dropped, or the client would never see the answer.
    }
    if (size > limit) refuse(413, "Exceeded limit: files can be up to 100 MB.");
    return Buffer.concat(pieces);
}

export function readJson(body) {
    if (body.length === 0) return null;
    try {
        return JSON.parse(body.toString("utf8"));
    } catch {
        return refuse(400, "This is not JSON.");
    }
}

export function send(response, answer) {
    if (response.destroyed || response.stream?.closed) return; // somebody has left, or was left
    if (!(answer instanceof Answer)) {
        answer =
            answer === undefined ? new Answer(204) : new Answer(200, { type: "application/json", body: JSON.stringify(answer) });
    }
    const headers = { ...answer.headers };
    const body = answer.body === null || Buffer.isBuffer(answer.body) ? answer.body : Buffer.from(answer.body);
    if (body) Object.assign(headers, { "content-type": answer.type, "content-length": body.length });
    response.writeHead(answer.status, headers);
    response.end(body);
}

/** Leaves a request without its answer, or without the rest of it. Others on the same connection go on. */
export function breakOff(response) {
    if (response.stream) response.stream.close(constants.NGHTTP2_INTERNAL_ERROR);
    else response.destroy();
}

export const refusalAnswer = (refusal) =>
    new Answer(refusal.status, { type: "application/json", body: JSON.stringify({ message: refusal.message }) });

function partsOf(name) {
    const [method, path] = name.split(" ");
    return { method, parts: (prefixes[path[0]] + path.slice(1)).split("/") };
}

function matched(pattern, parts) {
    const found = {};
    for (const [index, part] of pattern.entries()) {
        if (part.startsWith("{")) found[part.slice(1, -1)] = parts[index];
        else if (part !== parts[index]) return null;
    }
    for (const name in found) {
        try {
            found[name] = decodeURIComponent(found[name]);
        } catch {
            return null;
        }
    }
    return found;
}

const placeholders = (route) => route.parts.filter((part) => part.startsWith("{")).length;
