// What the staff of Pexlo may do, once they have typed their PIN.

import { randomBytes } from "node:crypto";
import * as is from "../server/checks.mjs";
import { Answer, refuse } from "../server/http.mjs";
import { personLine } from "../people/persons.mjs";
import { hashOf, now } from "../world.mjs";

const passLasts = 15 * 60 * 1000;

export const staff = {
    "GET A/app/staff/state": ({ me }) => ({ role: me.staff?.role ?? null, pin: Boolean(me.staff) }),
    "POST A/app/staff/unlock": unlock,
    "GET A/app/staff/people": unlocked(people),
    "GET W/admin/people": reaching("ADMIN", unlocked(people)),
    "GET W/admin/devices": reaching(
        "ADMIN",
        unlocked(({ world }) => world.state.devices.map(({ token, ...device }) => device)),
    ),
};

function unlock({ world, me, body }) {
    const { pin } = is.checked(body, { pin: is.text });
    if (!me.staff) refuse(404, "You are not one of us yet.");
    if (pin !== me.staff.pin) refuse(422, "That PIN is not right.");
    const until = Date.now() + passLasts;
    return { pass: newPass(world, me, until), until: now(until) };
}

function newPass(world, me, until) {
    const pass = randomBytes(24).toString("base64url");
    world.passing.passes.set(hashOf(pass), { username: me.username, until });
    return pass;
}

/** Answers only with a valid pass. Shortly before its end, the answer brings the next one. */
function unlocked(answer) {
    return (call) => {
        const { world, me, headers } = call;
        const pass = world.passing.passes.get(hashOf(headers["x-pexlo-staff"] ?? ""));
        if (pass?.username !== me.username || pass.until < Date.now()) refuse(409, "Unlock with your admin PIN.");
        const renewed =
            pass.until < Date.now() + passLasts / 3 ? { "x-pexlo-staff": newPass(world, me, Date.now() + passLasts) } : {};
        return new Answer(200, { type: "application/json", body: JSON.stringify(answer(call)), headers: renewed });
    };
}

function reaching(role, answer) {
    return (call) => (call.me.staff?.role === role ? answer(call) : refuse(403, "Your role does not reach this."));
}

function people({ world }) {
    return world
        .accounts()
        .map((account) => ({ ...personLine(world, account), email: account.email, joinedAt: now(account.joinedAt) }));
}
