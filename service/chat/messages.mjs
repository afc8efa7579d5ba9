// Conversations between two people, and the long request through which a PC hears of everything new.

import { randomUUID } from "node:crypto";
import * as is from "../server/checks.mjs";
import { fileLine, keepFile, sendFile } from "./files.mjs";
import { cardOf, gameOf } from "../games/games.mjs";
import { hold, refuse } from "../server/http.mjs";
import { areFriends, personLine } from "../people/persons.mjs";
import { signalsFor } from "./signals.mjs";
import { now } from "../world.mjs";

const typingFor = 6000;

export const messages = {
    "GET A/app/messages/inbox": inbox,
    "GET A/app/messages/poll": poll,
    "GET A/app/messages/with/{name}": conversation,
    "PUT A/app/messages/with/{name}/read": markRead,
    "POST A/app/messages/with/{name}/typing": typing,
    "PUT A/app/messages/requests/{name}": answerRequest,
    "POST A/app/messages": send,
    "POST A/app/messages/files": (call) => keepFile(call, "message"),
    "GET A/app/messages/files/{id}": download,
};

function inbox({ world, me }) {
    const latest = new Map();
    for (const message of messagesOf(world, me)) latest.set(otherOf(message, me), message);
    const items = [...latest]
        .map(([name, last]) => {
            const account = world.account(name);
            return {
                with: personLine(world, account),
                last: messageFor(world, me, last),
                unread: unreadFrom(world, me, name),
                request: isRequest(world, me, account),
            };
        })
        .sort((a, b) => b.last.seq - a.last.seq);
    return {
        items,
        unread: items.reduce((sum, { unread, request }) => sum + (request ? 0 : unread), 0),
        cursor: world.state.last,
        signalCursor: world.state.last,
        requests: items.filter(({ request }) => request).length,
    };
}

/** Held until there is something newer than the cursors. */
async function poll(call) {
    const { world, me, device, query } = call;
    const [after, signalsAfter, wait] = ["after", "sig", "wait"].map((name) => numberIn(query, name));
    const news = () => {
        const items = messagesOf(world, me, after);
        const signals = signalsFor(world, device, signalsAfter);
        const names = typingTo(world, device);
        return (items.length || signals.length || names.length) && { items, signals, names };
    };
    const { items, signals, names } = (await hold(call, `messages ${me.username}`, Math.min(wait, 30), news)) || {
        items: [],
        signals: [],
        names: [],
    };
    return {
        items: items.map((message) => messageFor(world, me, message)),
        cursor: items.at(-1)?.seq ?? after,
        signals,
        signalCursor: signals.at(-1)?.id ?? signalsAfter,
        typing: names,
    };
}

export const numberIn = (query, name) =>
    /^-?\d+$/.test(query.get(name) ?? "") ? Number(query.get(name)) : refuse(400, `"${name}" must be a number.`);

function conversation({ world, me, path, query }) {
    const account = world.account(path.name);
    const before = query.has("before") ? numberIn(query, "before") : Infinity;
    const all = messagesOf(world, me).filter((message) => otherOf(message, me) === account.username && message.seq < before);
    return {
        with: personLine(world, account),
        items: all.slice(-50).map((message) => messageFor(world, me, message)),
        more: all.length > 50,
        canMessage: mayWrite(world, me, account),
    };
}

function markRead({ world, me, path }) {
    const { username } = world.account(path.name);
    (world.state.read[me.username] ??= {})[username] = world.state.last;
}

function typing({ world, me, path }) {
    noteTyping(world, me.username, world.account(path.name).username);
}

export function noteTyping(world, from, to) {
    const notices = (world.passing.typing = world.passing.typing.filter(({ at }) => at > Date.now() - typingFor));
    notices.push({ from, to, at: Date.now(), told: new Set() });
    world.bells.ring(`messages ${to}`);
}

/** Who is writing to this device's person; each notice is told once. */
function typingTo(world, device) {
    const fresh = world.passing.typing.filter(
        (one) => one.to === device.username && one.at > Date.now() - typingFor && !one.told.has(device.id),
    );
    for (const { told } of fresh) told.add(device.id);
    return [...new Set(fresh.map(({ from }) => from))];
}

function answerRequest({ world, me, path, body }) {
    const { accept } = is.checked(body, { accept: is.truth });
    const { username } = world.account(path.name);
    const theirs = (message) => otherOf(message, me) === username && [message.from, message.to].includes(me.username);
    if (accept) world.state.accepted.push([me.username, username]);
    else world.state.messages = world.state.messages.filter((message) => !theirs(message));
}

/** The same `ref` again is the same message again: its first answer was lost. */
function send({ world, me, body }) {
    const {
        to,
        body: text,
        ref,
        replyTo = null,
        files = [],
        game = null,
    } = is.checked(body, {
        to: is.text,
        body: is.text,
        ref: is.text,
        replyTo: is.maybe(is.text),
        files: is.maybe(is.listOf(is.text)),
        game: is.maybe(is.text),
    });
    const account = world.account(to);
    if (!mayWrite(world, me, account)) refuse(409, "You can write to people who follow you back.");
    if (text.length > 40_000 || ref.length > 64 || files.length > 5) refuse(400, "That message cannot be sent.");
    if (!text && !game && files.length === 0) refuse(400, "That message is empty.");
    if (files.some((id) => world.state.files[id]?.by !== me.username)) refuse(404, "One of the files is no longer there.");
    if (game) gameOf(world, game);
    return messageFor(
        world,
        me,
        addMessage(world, { from: me.username, to, kind: game ? "GAME" : "TEXT", body: text, ref, replyTo, files, game }),
    );
}

export function addMessage(
    world,
    { from, to, kind = "TEXT", body, ref = randomUUID(), replyTo = null, files = [], game = null },
) {
    const known = world.state.messages.find((message) => message.from === from && message.ref === ref);
    if (known) return known;
    const message = { id: randomUUID(), seq: world.next(), at: Date.now(), from, to, kind, body, ref, replyTo, files, game };
    world.state.messages.push(message);
    world.passing.typing = world.passing.typing.filter((one) => one.from !== from || one.to !== to);
    for (const name of [from, to]) world.bells.ring(`messages ${name}`);
    world.onMessage?.(message);
    return message;
}

function download(call) {
    const { world, me, path } = call;
    const file = world.state.files[path.id];
    const mayRead =
        file?.readers === "message" &&
        (file.by === me.username || messagesOf(world, me).some((message) => message.files.includes(file.id)));
    return mayRead ? sendFile(call, file) : refuse(404, "There is no such file.");
}

export const messageFor = (world, me, { id, seq, from, to, kind, body, at, files, game, replyTo }) => ({
    id,
    seq,
    with: from === me.username ? to : from,
    mine: from === me.username,
    kind,
    body,
    at: now(at),
    files: files.map((file) => fileLine(world.state.files[file])),
    game: game && cardOf(world, me, gameOf(world, game)),
    ...(replyTo && { replyTo }),
});

function messagesOf(world, { username }, after = 0) {
    const { messages: all } = world.state;
    // They stand in the order of their numbers, and what is asked for is nearly always at the end.
    let first = all.length;
    while (first > 0 && all[first - 1].seq > after) first--;
    return all.slice(first).filter(({ from, to }) => from === username || to === username);
}

const otherOf = ({ from, to }, { username }) => (from === username ? to : from);

/** A call that both took part in is no news. */
const unreadFrom = (world, me, name) =>
    messagesOf(world, me, world.state.read[me.username]?.[name] ?? 0).filter(
        ({ from, kind, body }) => from === name && (kind !== "CALL" || body === "missed"),
    ).length;

const mayWrite = (world, me, account) =>
    areFriends(me, account) || world.state.accepted.some((pair) => pair.includes(me.username) && pair.includes(account.username));

/** Somebody wrote whom this person neither follows back nor has answered. */
const isRequest = (world, me, account) =>
    !mayWrite(world, me, account) && !messagesOf(world, me).some(({ to }) => to === account.username);
