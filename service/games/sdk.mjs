// Games that were made with Pexlo's SDK: what they may do, and what players achieve in them.

import { randomBytes } from "node:crypto";
import { coverOf } from "./games.mjs";
import { refuse } from "../server/http.mjs";
import { now } from "../world.mjs";

export const sdk = {
    "GET A/sdk/apps/{app}": ({ world, me, path }) => consentLine(world, me, path.app),
    "PUT A/sdk/apps/{app}/grant": grant,
    "POST A/sdk/apps/{app}/tickets": ticket,
    "POST A/sdk/apps/{app}/achievements/{achievement}": unlock,
};

const appOf = (world, id) => (Object.hasOwn(world.state.apps, id) ? world.state.apps[id] : refuse(404, "There is no such game."));

function consentLine(world, me, id) {
    const { slug, modules } = appOf(world, id);
    const game = world.state.games[slug];
    const granted = me.granted[id] ?? null;
    return {
        app: id,
        gameTitle: game.title,
        coverUrl: coverOf(world, game),
        modules,
        granted,
        playerId: granted && `${id}-${me.id.slice(0, 8)}`,
    };
}

function grant({ world, me, path, body }) {
    const { modules } = appOf(world, path.app);
    const granted = Array.isArray(body?.modules) ? body.modules : modules;
    if (granted.some((name) => !modules.includes(name))) refuse(422, "This game does not use that.");
    me.granted[path.app] = granted;
    return consentLine(world, me, path.app);
}

function ticket({ world, me, path }) {
    appOf(world, path.app);
    if (!me.granted[path.app]) refuse(409, "You have not allowed this game yet.");
    return { ticket: randomBytes(32).toString("base64url"), expiresAt: now(Date.now() + 5 * 60 * 1000) };
}

function unlock({ world, me, path }) {
    if (!appOf(world, path.app).achievements.includes(path.achievement)) refuse(404, "There is no such achievement.");
    const had = me.achievements.some(([app, name]) => app === path.app && name === path.achievement);
    if (!had) me.achievements.push([path.app, path.achievement]);
    return { unlocked: true, firstTime: !had };
}
