// Logins on their way from one person to another, and the copy of the vault for the owner's phone. All of it is sealed.

import { randomUUID } from "node:crypto";
import * as is from "../server/checks.mjs";
import { bytes, refuse } from "../server/http.mjs";
import { notify } from "../people/notifications.mjs";
import { areFriends, personLine } from "../people/persons.mjs";
import { now } from "../world.mjs";

const keptFor = 30 * 24 * 60 * 60 * 1000;

export const vault = {
    "GET A/app/vault/shares": shares,
    "POST A/app/vault/shares": share,
    "DELETE A/app/vault/shares/{id}": forget,
    "PUT A/app/vault/copy": keepCopy,
    "GET A/app/vault/copy": ({ world, device }) =>
        bytes(copyOf(world, device) ?? refuse(404, "There is no copy."), "application/octet-stream"),
    "DELETE A/app/vault/copy": ({ world, device }) => world.dropFile(`vault-${device.id}`),
};

const copyOf = (world, device) => world.file(`vault-${device.id}`);

/** Each PC has a vault of its own, and so a copy of its own. */
function keepCopy({ world, device, body }) {
    if (!Buffer.isBuffer(body) || body.subarray(0, 4).toString() !== "PVC1") refuse(422, "This is no copy of a vault.");
    world.keepFile(`vault-${device.id}`, body);
}

function shares({ world, me }) {
    const current = world.state.shares.filter(({ at }) => at > Date.now() - keptFor);
    const times = ({ id, at }) => ({ id, createdAt: now(at), expiresAt: now(at + keptFor) });
    const person = (name) => {
        const { username, displayName } = personLine(world, world.account(name));
        return { username, displayName };
    };
    return {
        incoming: current
            .filter(({ to }) => to === me.username)
            .map((one) => ({ ...times(one), from: person(one.from), envelope: one.envelope })),
        outgoing: current.filter(({ from }) => from === me.username).map((one) => ({ ...times(one), to: person(one.to) })),
    };
}

function share({ world, me, body }) {
    const { to, envelope } = is.checked(body, { to: is.text, envelope: is.base64() });
    const receiver = world.account(to);
    if (!areFriends(me, receiver)) refuse(409, "You have to follow each other to share logins.");
    return { id: addShare(world, me, receiver, envelope) };
}

export function addShare(world, from, to, envelope) {
    const id = randomUUID();
    world.state.shares.push({ id, from: from.username, to: to.username, envelope, at: Date.now() });
    notify(world, to, { type: "VAULT_SHARED", actor: from.username });
    return id;
}

function forget({ world, me, path }) {
    const theirs = ({ id, from, to }) => id === path.id.toLowerCase() && [from, to].includes(me.username);
    if (!world.state.shares.some(theirs)) refuse(404, "It is not there any more.");
    world.state.shares = world.state.shares.filter((one) => !theirs(one));
}
