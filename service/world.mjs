// Everything the service knows: one plain object that is written to a folder as it stands, and the files beside it.

import { createHash, randomBytes, randomUUID } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Bells } from "./server/bells.mjs";
import { demonstration } from "./demonstration/world.mjs";
import { giveKeys, leaveKeysTo } from "./e2e/encryption.mjs";
import { refuse } from "./server/http.mjs";

export class World {
    bells = new Bells();
    origin = ""; // known once the server listens
    signingKeys = null; // of downloads; known once the service has started
    passing = nothingYet(); // what lasts minutes and need not outlive the process
    #folder;
    #files = new Map();
    #saving = null;

    constructor(folder, { fresh = false } = {}) {
        this.#folder = folder;
        const saved = folder && join(folder, "world.json");
        if (fresh) this.#dropFiles();
        if (saved && !fresh && existsSync(saved)) this.state = JSON.parse(readFileSync(saved, "utf8"));
        else this.#begin();
    }

    /** A number greater than every one before, over restarts too: cursors, messages and signals count with it. */
    next() {
        return (this.state.last = Math.max(this.state.last + 1, Date.now()));
    }

    account(username) {
        return Object.hasOwn(this.state.accounts, username)
            ? this.state.accounts[username]
            : refuse(404, "There is nobody of this name.");
    }

    accounts() {
        return Object.values(this.state.accounts);
    }

    device(token) {
        const hash = hashOf(token);
        return this.state.devices.find((device) => device.token === hash) ?? null;
    }

    /** Signs a device in. Only the device keeps the token itself. */
    addDevice(username, { name, platform, appVersion = null }) {
        leaveKeysTo(this, username);
        const token = randomBytes(32).toString("base64url");
        const device = {
            id: randomUUID(),
            username,
            name,
            platform,
            appVersion,
            token: hashOf(token),
            addedAt: now(),
            seenAt: now(),
        };
        this.state.devices.push(device);
        return { device, token };
    }

    removeDevices(which) {
        const removed = this.state.devices.filter(which).map(({ id }) => id);
        this.state.devices = this.state.devices.filter(({ id }) => !removed.includes(id));
        // Nobody is left to say that the game played there has ended.
        for (const presence of Object.values(this.state.presence)) if (removed.includes(presence.device)) presence.until = 0;
        // Nor does it wait for keys any more: another device would go on asking its user about it.
        for (const link of this.passing.links.values()) if (removed.includes(link.device)) link.expiresAt = 0;
        this.bells.ringAll(); // so that a held request notices that its device is gone
    }

    keepFile(id, content) {
        if (this.#folder) {
            mkdirSync(join(this.#folder, "files"), { recursive: true });
            writeFileSync(join(this.#folder, "files", id), content);
        } else {
            this.#files.set(id, content);
        }
    }

    file(id) {
        if (!this.#folder) return this.#files.get(id) ?? null;
        const path = join(this.#folder, "files", id);
        return existsSync(path) ? readFileSync(path) : null;
    }

    dropFile(id) {
        this.#files.delete(id);
        if (this.#folder) rmSync(join(this.#folder, "files", id), { force: true });
    }

    /** Says that something changed: it reaches the folder within a second. */
    changed() {
        if (this.#folder) this.#saving ??= setTimeout(() => this.save(), 1000);
    }

    save() {
        if (!this.#folder) return;
        clearTimeout(this.#saving);
        this.#saving = null;
        const path = join(this.#folder, "world.json");
        writeFileSync(`${path}.tmp`, JSON.stringify(this.state), { mode: 0o600 });
        renameSync(`${path}.tmp`, path);
    }

    /** Back to the first day; only the numbers go on growing. */
    reset() {
        const { last } = this.state;
        this.#begin();
        this.state.last = Math.max(this.state.last, last);
        this.passing = nothingYet();
        this.#dropFiles();
        this.bells.ringAll();
        this.changed();
    }

    #dropFiles() {
        this.#files.clear();
        if (this.#folder) rmSync(join(this.#folder, "files"), { recursive: true, force: true });
    }

    #begin() {
        this.state = demonstration();
        giveKeys(this, this.accounts()[0].username);
    }
}

const nothingYet = () => ({
    pairings: new Map(),
    links: new Map(),
    signals: [],
    staged: new Set(), // the calls that began here, and not at a PC
    typing: [],
    tickets: new Map(),
    passes: new Map(),
    modules: new Map(),
    builds: new Map(),
    pieces: new Map(),
    update: null,
    community: { events: [], began: Date.now() },
});

/** Times travel as "2026-12-24T18:30:00Z". */
export const now = (milliseconds = Date.now()) => new Date(milliseconds).toISOString().replace(/\.\d+Z$/, "Z");

export const hashOf = (secret) => createHash("sha256").update(secret).digest("hex");
