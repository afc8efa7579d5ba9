// What the service knows of a PC, and how a phone or a TV reaches it.

import { randomBytes } from "node:crypto";
import * as is from "../server/checks.mjs";
import { refuse } from "../server/http.mjs";
import { hashOf } from "../world.mjs";

const specs = {
    os: is.orNull(is.text),
    cpu: is.orNull(is.text),
    cores: is.orNull(is.whole),
    ram: is.orNull(is.whole),
    gpus: is.listOf({ name: is.text, vram: is.whole }),
    disks: is.listOf({ name: is.text, total: is.whole, free: is.whole }),
};
const setSpecs = ({ device, body }) => void (device.specs = is.checked(body, specs));
const setWake = ({ device, body }) => void (device.macs = is.checked(body, { macs: is.listOf(is.text) }).macs);

export const devices = {
    "PUT A/app/device/specs": setSpecs,
    "POST A/app/device/specs": setSpecs,
    "PUT A/app/device/wake": setWake,
    "POST A/app/device/wake": setWake,
    "PUT A/app/remote/allowed": ({ device, body }) =>
        void (device.remoteAllowed = is.checked(body, { allowed: is.truth }).allowed),
    "POST A/app/remote/result": ({ body }) => void is.checked(body, { nonce: is.text, outcome: is.text }),

    "GET A/app/link/devices": ({ world, me }) => screensOf(world, me).map(({ id, name, platform }) => ({ id, name, platform })),
    "DELETE A/app/link/devices/{id}": unlink,
    "PUT A/app/link/host": ({ device, body }) =>
        void (device.linkHost = is.checked(body, { addresses: is.listOf(is.text), name: is.text, port: is.whole })),
    "POST A/app/link/offer": () => {}, // sealed for the person's phone, which is not here
    "POST A/app/link/show": ({ world, me, body }) => void screenOf(world, me, is.checked(body, { id: is.text }).id),
    "POST A/app/link/accept": accept,
};

const screensOf = (world, me) =>
    world.state.devices.filter(({ username, platform }) => username === me.username && platform === "TV");
const screenOf = (world, me, id) =>
    screensOf(world, me).find((screen) => screen.id === id) ?? refuse(404, "This TV is not linked any more.");

function unlink({ world, me, path }) {
    const screen = screenOf(world, me, path.id);
    world.removeDevices((device) => device === screen);
}

/** A ticket with which a screen proves to a PC that it belongs to the same person. */
export function ticketFor(world, device) {
    const ticket = randomBytes(24).toString("base64url");
    world.passing.tickets.set(hashOf(ticket), device.id);
    return ticket;
}

function accept({ world, me, body }) {
    const { ticket } = is.checked(body, { ticket: is.text });
    const id = world.passing.tickets.get(hashOf(ticket));
    world.passing.tickets.delete(hashOf(ticket));
    const viewer =
        world.state.devices.find((device) => device.id === id && device.username === me.username) ??
        refuse(404, "This ticket is not valid.");
    return { id: viewer.id, name: viewer.name, platform: viewer.platform, key: viewer.linkKey ?? null };
}
