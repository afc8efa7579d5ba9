// Servers with channels: who is there, what happens in them, and the keys with which members read them.

import { randomBytes, randomUUID } from "node:crypto";
import * as is from "../server/checks.mjs";
import { isPlayed, played } from "../e2e/encryption.mjs";
import { fileLine, keepFile, sendFile } from "./files.mjs";
import { anyone, bytes, hold, refuse } from "../server/http.mjs";
import { numberIn } from "./messages.mjs";
import { personLine } from "../people/persons.mjs";
import { openChannelKey, sealInChannel } from "../e2e/sealing.mjs";
import { now } from "../world.mjs";

export const communities = {
    "GET A/app/community/poll": poll,
    "GET A/app/community/servers": ({ world, me }) => serversOf(world, me).map((server) => serverLine(world, server)),
    "GET A/app/community/servers/{server}": ({ world, me, path }) => serverLine(world, serverFor(world, me, path.server)),
    "PUT A/app/community/servers/{server}/icon": (call) => setPicture(call, "icon", 2),
    "PUT A/app/community/servers/{server}/theme/image": (call) => void setPicture(call, "theme", 4),
    "PUT A/app/community/servers/{server}/banner": (call) => void setPicture(call, "banner", 6),
    "POST A/app/community/servers/{server}/emojis": addEmoji,
    "GET A/app/community/emojis": ({ world, me }) => serversOf(world, me).flatMap(({ emojis }) => emojis),
    "GET A/app/community/public/emoji/{code}": anyone(({ world, path }) => showPicture(world, path.code)),
    "GET A/app/community/public/pictures/{id}": anyone(({ world, path }) => showPicture(world, path.id)),
    "GET A/app/community/invites/{code}": invitation,
    "POST A/app/community/invites/{code}/join": joinServer,
    "GET A/app/community/channels/{channel}/card": channelCard,
    "GET A/app/community/channels/{channel}/messages": ({ world, me, path }) => ({
        items: placeFor(world, me, path.channel).channel.messages ?? [],
    }),
    "POST A/app/community/channels/{channel}/messages": post,
    "GET A/app/community/channels/{channel}/keys": keysOf,
    "POST A/app/community/channels/{channel}/keys": addKeys,
    "POST A/app/community/files": (call) => keepFile(call, channelOfUpload(call)),
    "GET A/app/community/files/{id}": download,
    "POST A/app/community/voice/leave": leaveVoice,
};

/** What happened since `after`. Whoever comes without a place in the stream, or with a lost one, starts over from here. */
async function poll(call) {
    const { world, me, query } = call;
    const { events, began } = world.passing.community;
    const wait = Math.min(numberIn(query, "wait"), 30);
    if (!query.has("after")) return { events: [], cursor: world.next(), reset: false };
    const after = numberIn(query, "after");
    if (after < began) return { events: [], cursor: world.next(), reset: true };
    const news = () => {
        const fresh = events.filter(({ id, to }) => id > after && to.includes(me.username));
        return fresh.length > 0 && fresh;
    };
    const fresh = (await hold(call, `community ${me.username}`, wait, news)) || [];
    return { events: fresh.map(({ event }) => event), cursor: fresh.at(-1)?.id ?? after, reset: false };
}

export function tellMembers(world, serverId, event, concerns = () => true) {
    const { members } = world.state.servers.find(({ id }) => id === serverId) ?? refuse(404, "There is no such server.");
    const { events } = world.passing.community;
    events.push({ id: world.next(), to: members.filter(concerns), event });
    if (events.length > 1000) world.passing.community.began = events.shift().id;
    for (const name of members) world.bells.ring(`community ${name}`);
}

/** Somebody who lives here writes in a channel: sealed as soon as the channel's key has reached them. */
export function postInChannel(world, from, name, text) {
    const { server, channel } =
        placesOf(world, from).find(({ channel }) => channel.id === name || channel.name === name) ??
        refuse(404, "There is no such channel.");
    return addToChannel(world, { server, channel }, from, { body: sealedForChannel(world, from, channel, text) ?? text });
}

/** The same `ref` again is the same message again. */
function post({ world, me, path, body }) {
    const place = placeFor(world, me, path.channel);
    const {
        body: text,
        ref,
        files = [],
    } = is.checked(body, { body: is.text, ref: is.text, files: is.maybe(is.listOf(is.text)) });
    if (text.length > 40_000 || ref.length > 64 || files.length > 10) refuse(400, "That message cannot be sent.");
    if (files.some((id) => world.state.files[id]?.by !== me.username)) refuse(404, "One of the files is no longer there.");
    const known = place.channel.messages?.find((message) => message.author.username === me.username && message.ref === ref);
    return (
        known ??
        addToChannel(world, place, me.username, { body: text, ref, files: files.map((id) => fileLine(world.state.files[id])) })
    );
}

/** A channel keeps its last hundred messages. Whoever wrote one is not notified of it. */
function addToChannel(world, { server, channel }, from, { body, ref = randomUUID(), files = [] }) {
    const { username, displayName, avatarUrl } = personLine(world, world.account(from));
    const author = { username, displayName, avatarUrl, nickname: null };
    const message = { id: randomUUID(), ref, author, body, files, createdAt: now() };
    channel.messages = [...(channel.messages ?? []).slice(-99), message];
    const data = { message, channelName: channel.name, serverName: server.name };
    const event = { type: "message.create", server: server.id, channel: channel.id, data };
    tellMembers(world, server.id, { ...event, notify: true }, (name) => name !== from);
    tellMembers(world, server.id, { ...event, notify: false }, (name) => name === from);
    return message;
}

function sealedForChannel(world, from, channel, text) {
    const mine = channel.keys.find(({ epoch, to }) => epoch === channel.epoch && to === from);
    if (!mine || !isPlayed(world, from)) return null;
    const me = played(world, from);
    const key = openChannelKey(me, Buffer.from(world.state.identities[mine.from].sign, "base64"), mine.wrapped);
    return sealInChannel(me, { channel: channel.id, epoch: channel.epoch, key }, "msg", JSON.stringify({ v: 1, t: text }));
}

const serversOf = (world, me) => world.state.servers.filter(({ members }) => members.includes(me.username));
const serverFor = (world, me, id) =>
    serversOf(world, me).find((server) => server.id === id) ?? refuse(404, "You are not a member of this server.");
const placesOf = (world, username) =>
    serversOf(world, { username }).flatMap((server) => server.channels.map((channel) => ({ server, channel })));
const placeFor = (world, me, id) =>
    placesOf(world, me.username).find(({ channel }) => channel.id === id) ?? refuse(404, "Channel not found.");

const pictureUrl = (world, id) => id && `${world.origin}/api/v1/desktop/app/community/public/pictures/${id}`;

const serverLine = (world, { id, name, slug, color, icon, about, owner, pictures, members, channels }) => ({
    id,
    name,
    slug,
    color,
    icon,
    about,
    owner,
    iconUrl: pictureUrl(world, pictures.icon),
    bannerUrl: pictureUrl(world, pictures.banner),
    themeImageUrl: pictureUrl(world, pictures.theme),
    members: members.map((member) => personLine(world, world.account(member))),
    channels: channels.map((channel) => ({ id: channel.id, name: channel.name, kind: channel.kind })),
});

function keepPicture({ world, headers, body }, megabytes) {
    const type = headers["content-type"];
    if (!/^image\/(png|jpeg|gif|webp)$/.test(type)) refuse(422, "Use a JPG, PNG, GIF or WebP picture.");
    if (body.length === 0 || body.length > megabytes * 1024 * 1024) refuse(413, `This picture can be up to ${megabytes} MB.`);
    const id = randomBytes(4).toString("hex");
    world.state.pictures[id] = type;
    world.keepFile(id, body);
    return id;
}

function setPicture(call, kind, megabytes) {
    const { world, me, path } = call;
    const server = serverFor(world, me, path.server);
    if (server.owner !== me.username) refuse(409, "Only the owner of this server can do that.");
    server.pictures[kind] = keepPicture(call, megabytes);
    tellMembers(world, server.id, { type: "server.update", server: server.id, data: serverLine(world, server) });
    return serverLine(world, server);
}

function addEmoji(call) {
    const { world, me, path, query } = call;
    const server = serverFor(world, me, path.server);
    const name = query.get("name") ?? "";
    if (!/^\w{2,32}$/.test(name)) refuse(422, "An emoji's name has 2 to 32 letters, digits or underscores.");
    if (server.emojis.some((emoji) => emoji.name === name)) refuse(409, "There is an emoji of this name.");
    const emoji = {
        id: randomUUID(),
        serverId: server.id,
        name,
        code: keepPicture(call, 2),
        animated: call.headers["content-type"] === "image/gif",
    };
    server.emojis.push(emoji);
    tellMembers(world, server.id, { type: "emoji.create", server: server.id, data: emoji });
    return emoji;
}

function showPicture(world, id) {
    const type = world.state.pictures[id] ?? refuse(404, "There is no such picture.");
    return bytes(world.file(id), type, { "cache-control": "public, max-age=86400" });
}

const invited = (world, code) =>
    world.state.servers.find(({ slug }) => slug === code.toLowerCase()) ?? refuse(404, "Invite not found");

function invitation({ world, me, path }) {
    const server = invited(world, path.code);
    const { name, icon, iconUrl, color } = serverLine(world, server);
    const online = server.members.filter((member) => world.state.presence[member]?.until > Date.now()).length;
    return {
        name,
        icon,
        iconUrl,
        color,
        online,
        members: server.members.length,
        since: now(server.since),
        joined: server.members.includes(me.username),
    };
}

function joinServer({ world, me, path }) {
    const server = invited(world, path.code);
    if (!server.members.includes(me.username)) {
        server.members.push(me.username);
        tellMembers(world, server.id, { type: "member.join", server: server.id, data: personLine(world, me) });
    }
    return { id: server.id };
}

function channelCard({ world, me, path }) {
    const { server, channel } = placeFor(world, me, path.channel);
    const { name, icon, iconUrl, color } = serverLine(world, server);
    return {
        kind: channel.kind,
        name: channel.name,
        serverName: name,
        serverIcon: icon,
        serverIconUrl: iconUrl,
        serverColor: color,
        inside: channel.inside.length,
        limit: 0,
        people: channel.inside.map((member) => personLine(world, world.account(member))),
    };
}

/** The state of a channel's key for this person: what is wrapped for them, and who is still without. */
function keysOf({ world, me, path }) {
    const { server, channel } = placeFor(world, me, path.channel);
    const readers = server.members.filter((name) => world.state.identities[name]);
    const having = channel.keys.filter(({ epoch }) => epoch === channel.epoch).map(({ to }) => to);
    return {
        epoch: channel.epoch,
        rotate: channel.epoch > 0 && having.some((name) => !server.members.includes(name)), // somebody left who can still read
        mine: channel.keys.filter(({ to }) => to === me.username).map(({ epoch, wrapped, from }) => ({ epoch, wrapped, from })),
        missing: channel.epoch === 0 ? [] : readers.filter((name) => !having.includes(name)),
        readers,
        orphaned: channel.epoch > 0 && !readers.some((name) => having.includes(name) && !isPlayed(world, name)),
    };
}

function addKeys({ world, me, path, body }) {
    const { channel } = placeFor(world, me, path.channel);
    const { epoch, envelopes } = is.checked(body, {
        envelopes: is.listOf({ username: is.text, wrapped: is.base64() }),
        epoch: is.whole,
    });
    if (epoch < 1 || epoch > channel.epoch + 1) refuse(409, "Another member made a new key meanwhile.");
    // Who makes a key wraps it for all. When two do so at once, the first one's counts and the second looks again.
    const has = ({ username }) => channel.keys.some((one) => one.epoch === epoch && one.to === username);
    if (epoch <= channel.epoch && envelopes.some(({ username }) => username === me.username) && envelopes.some(has))
        refuse(409, "Another member made a new key meanwhile.");
    channel.epoch = Math.max(channel.epoch, epoch);
    for (const { username: to, wrapped } of envelopes) {
        if (!channel.keys.some((one) => one.epoch === epoch && one.to === to))
            channel.keys.push({ epoch, to, wrapped, from: me.username });
    }
}

function channelOfUpload({ world, me, query }) {
    return query.has("channel") ? placeFor(world, me, query.get("channel")).channel.id : "community";
}

function download(call) {
    const { world, me, path } = call;
    const file = world.state.files[path.id];
    const mayRead =
        file && (file.by === me.username || placesOf(world, me.username).some(({ channel }) => channel.id === file.readers));
    return mayRead ? sendFile(call, file) : refuse(404, "There is no such file.");
}

function leaveVoice({ world, me }) {
    for (const { server, channel } of placesOf(world, me.username)) {
        if (!channel.inside.includes(me.username)) continue;
        channel.inside = channel.inside.filter((name) => name !== me.username);
        tellMembers(world, server.id, {
            type: "voice.leave",
            server: server.id,
            channel: channel.id,
            data: { username: me.username },
        });
    }
}
