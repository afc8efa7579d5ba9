// Who is who: the person at the PC, the people they follow, and everybody's page.

import { gameLine, gameOf, picture } from "../games/games.mjs";
import { drawFace } from "../games/drawings.mjs";
import { anyone, bytes, refuse } from "../server/http.mjs";
import { activityLine } from "./friends.mjs";
import { tell } from "../games/library.mjs";
import { notify } from "./notifications.mjs";
import { personLine } from "./persons.mjs";
import { now } from "../world.mjs";

export const people = {
    "GET A/profile": profile,
    "GET A/app/setup": ({ device }) => ({ you: device.id }),
    "GET W/users/{name}/profile": page,
    "GET W/users/{name}/overview": overview,
    "GET W/users/{name}/games/common": common,
    "GET W/users/{name}/activity": activity,
    "PUT W/users/{name}/follow": follow,
    "DELETE W/users/{name}/follow": unfollow,
    "GET S/pictures/faces/{name}": anyone(face),
};

const followersOf = (world, account) => world.accounts().filter((one) => one.follows.includes(account.username));

function profile({ world, me }) {
    const shelf = Object.values(me.shelf);
    return {
        ...personLine(world, me),
        rated: shelf.filter(({ rating }) => rating).length,
        library: shelf.length,
        followers: followersOf(world, me).length,
    };
}

function page({ world, me, path }) {
    const account = world.account(path.name);
    return {
        ...personLine(world, account),
        bio: account.bio,
        location: account.location,
        pronouns: account.pronouns,
        joinedAt: now(account.joinedAt),
        followers: followersOf(world, account).length,
        following: account.follows.length,
        you: account === me,
        youFollow: me.follows.includes(account.username),
        followsYou: account.follows.includes(me.username),
    };
}

function overview({ world, path }) {
    const shelf = Object.entries(world.account(path.name).shelf);
    return {
        games: shelf.length,
        minutes: shelf.reduce((sum, [, { minutes }]) => sum + minutes, 0),
        ratings: shelf.filter(([, { rating }]) => rating).length,
        favourites: shelf
            .sort(([, a], [, b]) => (b.rating ?? 0) - (a.rating ?? 0) || b.minutes - a.minutes)
            .slice(0, 6)
            .map(([slug]) => gameLine(world, gameOf(world, slug))),
    };
}

function common({ world, me, path }) {
    const theirs = world.account(path.name).shelf;
    const items = Object.keys(me.shelf)
        .filter((slug) => me.shelf[slug].minutes > 0 && theirs[slug]?.minutes > 0)
        .map((slug) => ({
            ...gameLine(world, gameOf(world, slug)),
            yourRating: me.shelf[slug].rating,
            theirRating: theirs[slug].rating,
            yourMinutes: me.shelf[slug].minutes,
            theirMinutes: theirs[slug].minutes,
        }));
    return { items: items.sort((a, b) => Math.min(b.yourMinutes, b.theirMinutes) - Math.min(a.yourMinutes, a.theirMinutes)) };
}

function activity({ world, me, path, query }) {
    const { username } = world.account(path.name);
    const items = world.state.activity
        .filter(({ who }) => who === username)
        .reverse()
        .slice(0, Number(query.get("limit") ?? 20));
    return { items: items.map((item) => activityLine(world, me, item)) };
}

function follow({ world, me, path }) {
    const account = world.account(path.name);
    if (account === me) refuse(422, "You follow yourself already, in a way.");
    if (me.follows.includes(account.username)) return;
    me.follows.push(account.username);
    tell(world, { type: "FOLLOWED", who: me.username, target: account.username });
    notify(world, account, { type: "NEW_FOLLOWER", actor: me.username });
}

function unfollow({ world, me, path }) {
    const { username } = world.account(path.name);
    me.follows = me.follows.filter((one) => one !== username);
}

function face({ world, path }) {
    const account = world.account(path.name);
    const own = account.face && world.file(account.face);
    return own ? bytes(own, account.faceType, { "cache-control": "public, max-age=86400" }) : picture(drawFace(account.username));
}
