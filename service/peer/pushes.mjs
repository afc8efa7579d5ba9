// Things that other people and devices do, on request: what Peer.push takes, by its `type`.

import { randomBytes, randomUUID } from "node:crypto";
import { postInChannel, tellMembers } from "../chat/communities.mjs";
import { ticketFor } from "../account/devices.mjs";
import { publishModule } from "../downloads/modules.mjs";
import { publishBuild } from "../downloads/shop.mjs";
import { publishUpdate } from "../downloads/updates.mjs";
import { played, signalPayload, textFor } from "../e2e/encryption.mjs";
import { play, stopPlaying } from "../people/friends.mjs";
import { recognise } from "../games/games.mjs";
import { joinAsStranger } from "../account/links.mjs";
import { addMessage, messageFor, noteTyping } from "../chat/messages.mjs";
import { notify } from "../people/notifications.mjs";
import { refuse } from "../server/http.mjs";
import { hexId, identityOf, openBackup, sealFor, signedPayload } from "../e2e/sealing.mjs";
import { sendSignal } from "../chat/signals.mjs";
import { addShare } from "../e2e/vault.mjs";
import { now } from "../world.mjs";

export const pushes = {
    module: publishModule,
    build: publishBuild,
    update: publishUpdate,

    /** `from` writes `text`, sealed as a PC would, or in the clear when `plain`. */
    message(world, { from, to, text = "", game = null, plain = false, replyTo = null }) {
        const body = plain ? text : textFor(world, from, to, { text, game });
        const message = addMessage(world, {
            from,
            to,
            body,
            replyTo,
            game: plain ? game : null,
            kind: plain && game ? "GAME" : "TEXT",
        });
        return messageFor(world, world.account(to), message);
    },

    typing(world, { from, to }) {
        noteTyping(world, from, to);
    },

    /** A call's signal: "invite" rings. Offers and answers are signed. */
    signal(world, { from, to, callId = randomUUID(), kind, payload = null }) {
        if (kind === "invite") world.passing.staged.add(callId);
        return sendSignal(world, to, { from, callId, kind, payload: signalPayload(world, { from, to, callId, kind, payload }) });
    },

    /**
     * The phone of `to` asks their PC for something: "play", "stop", "linkon"… The phone has the account's keys when
     * it is given the recovery key; otherwise nobody believes it.
     */
    remote(
        world,
        { to, device, action, slug = "link", recoveryKey = null, at = Date.now(), nonce = randomBytes(16).toString("hex") },
    ) {
        const account = world.account(to);
        const target =
            device ?? world.state.devices.findLast(({ username }) => username === to)?.id ?? refuse(404, "There is no PC.");
        const ask = JSON.stringify({ action, slug, device: target, at, nonce });
        const secrets = recoveryKey
            ? openBackup(account, recoveryKey, world.state.identities[to].backup)
            : { enc: randomBytes(32).toString("base64"), sign: randomBytes(32).toString("base64") };
        const signed = signedPayload(identityOf(account, secrets), `remote|${hexId(account.id)}`, ask);
        sendSignal(world, to, {
            from: to,
            callId: randomUUID(),
            kind: "remote",
            payload: JSON.stringify({ signed, device: target }),
        });
        return { nonce };
    },

    /** A phone without an account scans the code of a PC that hands out keys. `Peer.link` shows how it goes on. */
    join(world, { link, name = "Pocket", platform = "ANDROID", pub, proof }) {
        joinAsStranger(world, link, { name, platform, pub, proof });
    },

    /** A TV or phone of `to` is linked, and gets a ticket with which a PC lets it watch. */
    viewer(world, { to, name = "Living room", platform = "TV", key = null }) {
        const { device } = world.addDevice(to, { name, platform });
        device.linkKey = key;
        return { id: device.id, ticket: ticketFor(world, device) };
    },

    /** The three days of a file are over. */
    expire(world, { file }) {
        (world.state.files[file] ?? refuse(404, "There is no such file.")).at = 0;
    },

    /** `from` starts a game, known or not; without a title they stop. */
    playing(world, { from, title = null, startedAt = Date.now(), line = null }) {
        if (!title) return stopPlaying(world, world.account(from));
        const game = recognise(world, "MANUAL", title, title);
        return play(world, world.account(from), {
            game: { slug: game?.slug ?? null, title },
            startedAt,
            line,
            until: Date.now() + 12 * 60 * 60 * 1000,
        });
    },

    /** `from` shares a login, as their vault would: { title, username, password, url, notes, totp }. */
    login(world, { from, to, entry }) {
        const [sender, receiver] = [world.account(from), world.account(to)];
        const body = {
            kind: "pexlo-vault-share-v1",
            from,
            to,
            at: now(),
            entry: { title: "", username: "", password: "", url: "", notes: "", totp: "", ...entry },
        };
        const key = { id: receiver.id, encOpen: Buffer.from(world.state.identities[to].enc, "base64") };
        return {
            id: addShare(world, sender, receiver, sealFor(played(world, from), key, JSON.stringify(body)).toString("base64")),
        };
    },

    /** `kind` is the type that the program sees: "NEW_FOLLOWER", "WISHLIST_SALE"… */
    notification(world, { to, kind, ...notification }) {
        notify(world, world.account(to), { type: kind, ...notification });
    },

    /** A message in a community's channel, by names: { from, channel: "general", text }. */
    channel(world, { from, channel, text }) {
        return postInChannel(world, from, channel, text);
    },

    /** Any event to everybody in a community, exactly as given. */
    community(world, { server, event }) {
        tellMembers(world, server, event);
    },
};
