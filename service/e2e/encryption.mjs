// Which keys belong to whom. The service hands out what people publish, and keeps a backup that it cannot read.

import * as is from "../server/checks.mjs";
import { refuse } from "../server/http.mjs";
import { hexId, identityOf, isGenuine, newSecrets, openText, published, sealText, signedPayload } from "./sealing.mjs";

export const encryption = {
    "GET A/app/e2e/me": ({ world, me }) => {
        const own = world.state.identities[me.username];
        return { userId: me.id, identity: own ? identityLine(me, own) : null, backup: own?.backup ?? null };
    },
    "PUT A/app/e2e/me": publish,
    "POST A/app/e2e/keys": keysOf,
};

const identityLine = ({ id, username }, { enc, sign, generation, certificate }) => ({
    userId: id,
    username,
    enc,
    sign,
    generation,
    certificate,
});

function publish({ world, me, body }) {
    const identity = is.checked(body, {
        enc: is.base64(32),
        sign: is.base64(32),
        generation: is.whole,
        certificate: is.base64(64),
        backup: is.base64(96),
    });
    if (!isGenuine(me.id, identity)) refuse(422, "The certificate does not belong to these keys.");
    const present = world.state.identities[me.username] ?? { generation: 0 };
    const again = ["enc", "sign", "generation"].every((part) => identity[part] === present[part]);
    // Whoever could skip numbers would take the last one there is, and nobody could make new keys after that.
    if (!again && identity.generation !== present.generation + 1) refuse(409, "There are newer keys for this account.");
    if (identity.enc !== present.enc) forgetWrapped(world, me.username);
    world.state.identities[me.username] = identity;
    return identityLine(me, identity);
}

function keysOf({ world, body }) {
    const { usernames } = is.checked(body, { usernames: is.listOf(is.text) });
    return {
        keys: usernames.flatMap((name) => {
            const identity = Object.hasOwn(world.state.accounts, name) && world.state.identities[name];
            return identity ? [identityLine(world.account(name), identity)] : [];
        }),
    };
}

/** Gives keys to everybody who lives here, except the newcomer: their PC makes its own. */
export function giveKeys(world, newcomer) {
    for (const account of world.accounts()) {
        if (account.username === newcomer) continue;
        const secrets = (world.state.secrets[account.username] = newSecrets());
        world.state.identities[account.username] = published(identityOf(account, secrets));
    }
}

/** Somebody signs in with a PC of their own, which makes keys of its own: from then on nobody acts for them. */
export function leaveKeysTo(world, username) {
    if (!isPlayed(world, username)) return;
    delete world.state.secrets[username];
    delete world.state.identities[username];
    forgetWrapped(world, username);
}

/** What was wrapped for keys that are gone is of no use: the person counts as one who is still without. */
function forgetWrapped(world, username) {
    for (const channel of world.state.servers.flatMap(({ channels }) => channels))
        channel.keys = channel.keys.filter(({ to }) => to !== username);
}

/** Whether the service itself plays this person. */
export const isPlayed = (world, username) => Object.hasOwn(world.state.secrets, username);

export const played = (world, username) => identityOf(world.account(username), world.state.secrets[username]);

/** A text from somebody who lives here: sealed when both sides have keys, as between two PCs. */
export function textFor(world, from, to, content) {
    const receiver = world.state.identities[to];
    if (!isPlayed(world, from) || !receiver) return content.text;
    return sealText(played(world, from), { id: world.account(to).id, encOpen: Buffer.from(receiver.enc, "base64") }, content);
}

/** What somebody who lives here reads in a message, or null when it cannot be opened. */
export function readAs(world, reader, { from, body }) {
    if (!body.startsWith("e2e1.")) return { text: body, game: null, files: [] };
    try {
        return openText(played(world, reader), Buffer.from(world.state.identities[from].sign, "base64"), body);
    } catch {
        return null;
    }
}

/** Offers and answers of a call are signed, like those of a real PC. */
export function signalPayload(world, { from, to, callId, kind, payload }) {
    if (!isPlayed(world, from) || payload === null || !["offer", "answer"].includes(kind)) return payload;
    return signedPayload(
        played(world, from),
        `call|${callId}|${kind}|${hexId(world.account(from).id)}|${hexId(world.account(to).id)}`,
        payload,
    );
}
