// Two devices of one person meet here, and one hands the other the account's keys. What they exchange is
// sealed for each other: the service only carries it.

import { randomBytes, randomUUID } from "node:crypto";
import * as is from "../server/checks.mjs";
import { anyone, refuse } from "../server/http.mjs";
import { sendSignal } from "../chat/signals.mjs";
import { approvePairing, ownPairing, sameSecret } from "./pairing.mjs";
import { hashOf, now } from "../world.mjs";

const validFor = 10 * 60 * 1000;

export const links = {
    "POST A/link": anyone(make),
    "GET A/link/announced": announced,
    "GET A/link/{id}": anyone(read),
    "POST A/link/{id}/join": join,
    "POST A/link/{id}/approve": approve,
};

/** The newcomer wants keys, the holder has them. A PC without an account proves with its pairing code who it is. */
function make({ world, device, body }) {
    const { role, pub, code, pollSecret } = is.checked(body, {
        role: is.oneOf("HOLDER", "NEWCOMER"),
        pub: is.base64(32),
        code: is.maybe(is.text),
        pollSecret: is.maybe(is.text),
    });
    const pairing = code === undefined ? null : ownPairing(world, code, pollSecret ?? "");
    if (!pairing && !device) refuse(401, "Sign in first.");
    const secret = randomBytes(32).toString("base64url");
    const { name, platform } = pairing ?? device;
    const link = {
        id: randomUUID(),
        secret: hashOf(secret),
        role,
        state: "OPEN",
        expiresAt: Date.now() + validFor,
        username: device?.username ?? null,
        device: device?.id ?? null,
        pairing: pairing?.code ?? null,
        holderPub: role === "HOLDER" ? pub : null,
        newcomer: role === "NEWCOMER" ? { name, platform, pub, proof: null } : null,
        handoff: null,
        holders: {}, // by device: several may join a newcomer's link, and any of them may approve it
    };
    // A device waits at one link at a time: nobody is asked about one that it has left.
    for (const earlier of world.passing.links.values())
        if (device && earlier.device === device.id && earlier.state !== "DONE") {
            earlier.expiresAt = 0;
            move(world, earlier, "EXPIRED");
        }
    world.passing.links.set(link.id, link);
    // The person's other devices ask what was announced when they hear of it.
    if (device && role === "NEWCOMER")
        sendSignal(
            world,
            device.username,
            { from: device.username, callId: link.id, kind: "link", payload: null },
            { except: device.id },
        );
    return { id: link.id, secret, expiresAt: now(link.expiresAt) };
}

function announced({ world, device }) {
    return [...world.passing.links.values()]
        .filter(
            (link) =>
                link.username === device.username &&
                link.device !== device.id &&
                link.newcomer &&
                link.state === "OPEN" &&
                link.expiresAt > Date.now(),
        )
        .map((link) => ({
            id: link.id,
            name: link.newcomer.name,
            platform: link.newcomer.platform,
            expiresAt: now(link.expiresAt),
            pub: link.newcomer.pub,
        }));
}

/** Answers when the state is no longer the one that was `seen` or another holder joins, and after `wait` seconds in any case. */
async function read({ world, device, path, query, headers, gone }) {
    const link = world.passing.links.get(path.id) ?? refuse(404, "This code has expired.");
    const secret = headers["x-pexlo-link"];
    const mayRead = secret ? sameSecret(secret, link.secret) : device && device.username === link.username;
    if (!mayRead) refuse(404, "This code has expired.");
    const seconds = Math.min(Number(query.get("wait") ?? 0), 15, (link.expiresAt - Date.now()) / 1000);
    const seen = query.get("seen");
    const state = () => (link.expiresAt <= Date.now() && link.state !== "DONE" ? "EXPIRED" : link.state);
    const { holderPub } = link; // The digits change with it.
    await world.bells.until(`link ${link.id}`, seconds, gone, () => state() !== (seen ?? "OPEN") || link.holderPub !== holderPub);
    return { ...linkState(world, link.id), state: state() };
}

/** The device that scanned the code, or heard of the announcement, says who it is. */
function join({ world, device, path, body }) {
    const { pub, proof } = is.checked(body, { pub: is.base64(32), proof: is.maybe(is.orNull(is.text)) });
    const link = openLink(world, path.id, device);
    if (link.role === "NEWCOMER") link.holderPub = link.holders[device.id] = pub;
    else if (link.newcomer) refuse(409, "Another device has scanned this code.");
    else link.newcomer = { name: device.name, platform: device.platform, pub, proof: proof ?? null };
    move(world, link, "JOINED");
}

/** A phone without an account scans the code that a PC shows. When the PC allows it, it belongs to the account. */
export function joinAsStranger(world, id, { name, platform, pub, proof = null }) {
    const link = world.passing.links.get(id) ?? refuse(404, "This code has expired.");
    if (link.newcomer) refuse(409, "This code is for a device that has the keys.");
    Object.assign(link, { newcomer: { name, platform, pub, proof }, stranger: true });
    move(world, link, "JOINED");
}

export function linkState(world, id) {
    const { state, newcomer, handoff, holderPub } = world.passing.links.get(id) ?? refuse(404, "This code has expired.");
    return { state, newcomer, handoff, holderPub };
}

/** The holder leaves the keys for the newcomer. For a PC that is being paired, this is the approval as well. */
function approve({ world, device, path, body }) {
    const { handoff } = is.checked(body, { handoff: is.base64() });
    const link = openLink(world, path.id, device);
    if (!link.newcomer) refuse(409, "No device has joined yet.");
    if (link.pairing) approvePairing(world, link.pairing, device.username);
    if (link.stranger) world.addDevice(device.username, link.newcomer);
    link.holderPub = link.holders[device.id] ?? link.holderPub;
    link.handoff = handoff;
    move(world, link, "DONE");
    return { name: link.newcomer.name };
}

function openLink(world, id, device) {
    const link = world.passing.links.get(id);
    const theirs = link && (link.pairing ? true : link.username === device.username);
    if (!theirs || link.expiresAt <= Date.now()) refuse(404, "This code has expired.");
    if (link.state === "DONE") refuse(409, "This link is done.");
    return link;
}

function move(world, link, state) {
    link.state = state;
    world.bells.ring(`link ${link.id}`);
}
