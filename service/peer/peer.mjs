// The other side of every conversation: what the tests see and do, and what a person does with say.mjs.

import { setTimeout as pause } from "node:timers/promises";
import { Answer, anyone, breakOff, isNamed, refuse } from "../server/http.mjs";
import { linkState } from "../account/links.mjs";
import { approvePairing } from "../account/pairing.mjs";
import { pushes } from "./pushes.mjs";

const calls = ["requests", "request", "script", "busy", "push", "revoke", "reset", "signIn", "approve", "link"];

/** The same calls over the network: a POST to /_peer/NAME with the argument as JSON. The service listens on this machine only. */
export const peerRoutes = {
    "GET S/_peer/requests": anyone(({ peer }) => peer.requests()),
    "POST S/_peer/{call}": anyone(async ({ peer, path, body }) =>
        calls.includes(path.call)
            ? ((await peer[path.call](body ?? undefined)) ?? null)
            : refuse(404, `There are ${calls.join(", ")}.`),
    ),
};

export class Peer {
    #world;
    #seen = [];
    #waiting = [];
    #scripts = [];
    #busy = { every: 0, count: 0 };

    constructor(world) {
        this.#world = world;
    }

    /** The last requests with the status and refusal they got, oldest first; with a name such as "POST A/sessions", only those. */
    requests(name) {
        return this.#seen.filter((request) => !name || isNamed(name, request.method, request.path));
    }

    /** The next request of this name that nobody has taken yet: at once when it was made already, else when it comes. */
    request(name) {
        const made = this.requests(name).find((request) => !request.taken);
        if (made) {
            made.taken = true;
            return Promise.resolve(made);
        }
        return new Promise((resolve) => this.#waiting.push({ name, resolve }));
    }

    /**
     * Answers requests named `on` in place of the service: with `status`, `headers` and `body` (texts and bytes as they are, other values as JSON),
     * after `delay` milliseconds, `times` times. `cut: true` breaks off unanswered, `cut: 20` after 20 bytes of the body.
     * `where` names values of the request's body: only those requests are meant. With `done`, the service does what was asked
     * before it answers so. `change` is a function that gets the service's own answer and gives the one that is sent.
     */
    script({
        on,
        where = {},
        times = 1,
        status = null,
        headers = {},
        body = null,
        delay = 0,
        cut = false,
        done = false,
        change,
    }) {
        this.#scripts.push({ on, where, times, status, headers, body, delay, cut, done, change });
    }

    /** From now on one request of so many is turned away before anything is done: 429, 503, 429… Without a number none is. */
    busy(every = 0) {
        this.#busy = { every, count: 0 };
    }

    /** Something that another person or device does; README.md lists the types. */
    push({ type, ...what }) {
        if (!Object.hasOwn(pushes, type)) refuse(404, `There are ${Object.keys(pushes).join(", ")}.`);
        for (const name of [what.from, what.to]) if (name !== undefined) this.#world.account(name); // nobody unheard of
        const result = pushes[type](this.#world, what);
        this.#world.changed();
        return result;
    }

    /** Takes the token of every device of this person, or of everybody. */
    revoke(username) {
        this.#world.removeDevices((device) => !username || device.username === username);
    }

    /** A token for a new device, without a code. */
    signIn({ as, name = "Test PC", platform = "WINDOWS" }) {
        const { device, token } = this.#world.addDevice(this.#world.account(as).username, { name, platform });
        return { token, device: device.id };
    }

    /** What a person does on the /link page. */
    approve({ code, as }) {
        approvePairing(this.#world, code, as);
    }

    /** A link as the phone sees that joined it: { state, newcomer, handoff, holderPub }. */
    link(id) {
        return linkState(this.#world, id);
    }

    reset() {
        this.#world.reset();
        this.#seen = [];
        this.#scripts = [];
        this.busy();
    }

    /** Notes a request; the service adds how it was answered. */
    saw({ request, device, query, headers, body }, path) {
        const plain = Object.entries(headers).filter(([name]) => !name.startsWith(":")); // HTTP/2 has more of them
        const { authorization, ...others } = Object.fromEntries(plain); // A token has no place in what people print.
        const seen = {
            method: request.method,
            path,
            query: Object.fromEntries(query),
            headers: others,
            body: Buffer.isBuffer(body) ? { bytes: body.length } : body,
            by: device?.username ?? null,
            device: device?.id ?? null,
            status: null,
            refusal: null,
            taken: false,
        };
        this.#seen.push(seen);
        if (this.#seen.length > 5000) this.#seen.shift();
        const place = this.#waiting.findIndex(({ name }) => isNamed(name, seen.method, seen.path));
        if (place >= 0) {
            seen.taken = true;
            this.#waiting.splice(place, 1)[0].resolve(seen);
        }
        return seen;
    }

    /** Answers a request as it was scripted, or with what the service itself gives to `ask`. */
    async answer({ method, path, body }, response, ask) {
        const { every } = this.#busy;
        if (every && ++this.#busy.count % every === 0)
            refuse(this.#busy.count % (2 * every) ? 429 : 503, "The service is busy. Try again in a moment.");
        const meant = ({ on, where }) =>
            isNamed(on, method, path) && Object.entries(where).every(([key, value]) => body?.[key] === value);
        const script = this.#scripts.find(meant);
        if (!script) return ask();
        if (--script.times === 0) this.#scripts.splice(this.#scripts.indexOf(script), 1);
        if (script.delay) await pause(script.delay, null, { ref: false });
        if (script.change) return script.change(await ask());
        const answer = scriptedAnswer(script);
        if (!answer) return ask();
        if (script.done) await ask();
        if (script.cut === false) return answer;
        if (script.cut !== true) {
            response.writeHead(answer.status, {
                ...answer.headers,
                "content-type": answer.type,
                "content-length": answer.body.length,
            });
            await new Promise((written) => response.write(answer.body.subarray(0, script.cut), written));
        }
        breakOff(response);
        return answer;
    }
}

/** Nothing but a delay leaves the answer to the service. */
function scriptedAnswer({ status, headers, body, cut }) {
    if (status === null && body === null && !cut) return null;
    const plain = typeof body === "string" || Buffer.isBuffer(body);
    const type = plain ? "text/plain" : "application/json";
    const content = Buffer.from(plain ? body : body === null ? "" : JSON.stringify(body));
    return new Answer(status ?? 200, { type: headers["content-type"] ?? type, body: content, headers });
}
