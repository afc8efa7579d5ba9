// The account itself: what it says about its owner, and the devices that are signed in to it.

import { randomBytes, randomInt, randomUUID, scryptSync, timingSafeEqual } from "node:crypto";
import * as is from "../server/checks.mjs";
import { refuse } from "../server/http.mjs";
import { personLine } from "../people/persons.mjs";
import { now } from "../world.mjs";

export const account = {
    "GET A/app/account": ({ world, me }) => accountLine(world, me),
    "GET A/app/account/devices": devices,
    "DELETE A/app/account/devices/{id}": removeDevice,
    "GET A/app/account/sessions": ({ me }) =>
        me.sessions.map(({ id, userAgent, createdAt, lastSeenAt }) => ({
            id,
            userAgent,
            createdAt: now(createdAt),
            lastSeenAt: now(lastSeenAt),
        })),
    "DELETE A/app/account/sessions/{id}": removeSession,
    "POST A/app/account/sessions/revoke-all": ({ me }) => void (me.sessions = []),
    "POST A/app/account/password": changePassword,
    "POST A/app/account/email-change": askForEmail,
    "POST A/app/account/email-change/confirm": confirmEmail,
    "PATCH A/app/account/about": describe,
    "PATCH A/app/account/profile": rename,
    "POST A/app/account/avatar": setFace,
    "GET A/app/accounts": linkedStores,
    "GET A/app/premium": premium,
};

const accountLine = (world, me) => ({
    ...personLine(world, me),
    email: me.email,
    emailVerified: true,
    hasPassword: true,
    bio: me.bio,
    location: me.location,
    pronouns: me.pronouns,
});

function devices({ world, me }) {
    return world.state.devices
        .filter(({ username }) => username === me.username)
        .map(({ id, name, platform, appVersion, addedAt, seenAt }) => ({
            id,
            name,
            platform,
            appVersion,
            pairedAt: addedAt,
            lastSeenAt: seenAt,
        }));
}

function removeDevice({ world, me, path }) {
    const theirs = (device) => device.username === me.username && device.id === path.id.toLowerCase();
    if (!world.state.devices.some(theirs)) refuse(404, "This device is not linked any more.");
    world.removeDevices(theirs);
}

function removeSession({ me, path }) {
    if (!me.sessions.some(({ id }) => id === path.id.toLowerCase())) refuse(404, "This session has ended already.");
    me.sessions = me.sessions.filter(({ id }) => id !== path.id.toLowerCase());
}

/** Everybody's first password is their user name. */
function isPassword(me, password) {
    if (!me.password) return password === me.username;
    const [salt, hash] = me.password.split(":");
    return timingSafeEqual(scryptSync(password, salt, 32), Buffer.from(hash, "base64"));
}

function changePassword({ me, body }) {
    const { currentPassword, newPassword } = is.checked(body, { currentPassword: is.text, newPassword: is.text });
    if (!isPassword(me, currentPassword)) refuse(422, "The current password is not right.");
    if (newPassword.length < 8) refuse(422, "A password has at least 8 characters.");
    const salt = randomBytes(16).toString("base64");
    me.password = `${salt}:${scryptSync(newPassword, salt, 32).toString("base64")}`;
}

/** The code would come by e-mail; here the notes of the running service show it. */
function askForEmail({ me, body }) {
    const { newEmail, currentPassword } = is.checked(body, { newEmail: is.text, currentPassword: is.text });
    if (!isPassword(me, currentPassword)) refuse(422, "The password is not right.");
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(newEmail)) refuse(422, "That is not an e-mail address.");
    me.newEmail = { email: newEmail, code: String(randomInt(1e6)).padStart(6, "0") };
    console.error(`Code for ${newEmail}: ${me.newEmail.code}`);
}

function confirmEmail({ world, me, body }) {
    const { code } = is.checked(body, { code: is.text });
    if (code !== me.newEmail?.code) refuse(422, "That code is not right. It may have expired.");
    me.email = me.newEmail.email;
    me.newEmail = null;
    return accountLine(world, me);
}

function describe({ world, me, body }) {
    const about = is.checked(body, { bio: is.text, location: is.orNull(is.text), pronouns: is.orNull(is.text) });
    if ([...about.bio].length > 280) refuse(422, "An introduction has at most 280 characters.");
    return accountLine(world, Object.assign(me, about));
}

function rename({ world, me, body }) {
    const displayName = is.checked(body, { displayName: is.text }).displayName.trim();
    if (!displayName || [...displayName].length > 60) refuse(422, "A name has 1 to 60 characters.");
    return accountLine(world, Object.assign(me, { displayName }));
}

/** The picture comes as a form with one part, called "file". */
function setFace({ world, me, headers, body }) {
    const boundary =
        /^multipart\/form-data; boundary=(.+)$/.exec(headers["content-type"] ?? "")?.[1] ??
        refuse(400, "This is no form with a picture.");
    const start = body.indexOf("\r\n\r\n");
    const end = body.lastIndexOf(`\r\n--${boundary}--\r\n`);
    const head = body.subarray(0, Math.max(0, start)).toString("latin1");
    const type = /^Content-Type: (image\/(?:png|jpeg|gif|webp))$/im.exec(head)?.[1];
    if (!head.startsWith(`--${boundary}\r\n`) || !/name="file"; filename="avatar\.\w+"/.test(head) || end < start || !type)
        refuse(400, "This is no form with a picture.");
    const picture = body.subarray(start + 4, end);
    if (picture.length === 0 || picture.length > 2 * 1024 * 1024) refuse(413, "A picture can be up to 2 MB.");
    if (me.face) world.dropFile(me.face);
    Object.assign(me, { face: randomUUID(), faceType: type });
    world.keepFile(me.face, picture);
    return accountLine(world, me);
}

function premium() {
    return {
        active: false,
        plan: "FREE",
        until: null,
        source: null,
        plans: [
            { plan: "PLUS", name: "Pexlo+", price: "€2.99 a month", points: ["Files up to 70 MB", "Colours for your page"] },
            {
                plan: "MAX",
                name: "Pexlo MAX",
                price: "€5.99 a month",
                points: ["Files up to 100 MB", "Everything in Pexlo+", "Longer clips"],
            },
        ],
    };
}

/** What the stores that are linked on the web site say: here, what this person's PCs reported of them. */
function linkedStores({ world, me }) {
    const owned = ["STEAM"].map((source) => {
        const externalIds = Object.entries(world.state.launcherGames)
            .filter(([key, slug]) => key.startsWith(`${source}:`) && me.shelf[slug])
            .map(([key]) => key.slice(source.length + 1));
        return { source, externalIds, games: externalIds.length };
    });
    return { linked: [{ provider: "STEAM" }], owned, status: null };
}
