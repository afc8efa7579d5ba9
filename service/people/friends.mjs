// What people are playing now, and what they did lately.

import * as is from "../server/checks.mjs";
import { gameLine, gameOf, recognise } from "../games/games.mjs";
import { refuse } from "../server/http.mjs";
import { friendsOf, personLine } from "./persons.mjs";
import { now } from "../world.mjs";

const minute = 60_000;

export const friends = {
    "POST A/presence": setPresence,
    "PUT A/app/presence/activity": setActivity,
    "GET A/app/friends/activity": friendsActivity,
    "GET A/app/activity": feed,
};

const playingBody = {
    clear: is.oneOf(false),
    displayName: is.orNull(is.text),
    externalId: is.text,
    source: is.text,
    startedAt: is.orNull(is.time),
    sdk: is.orNull({ app: is.text, environment: is.text, line: is.text, params: is.anything }),
};
const sharingBody = { clear: is.truth, forget: is.maybe(is.truth), share: is.maybe(is.truth) };

function setPresence({ world, me, device, body }) {
    const presence = presenceOf(world, me);
    if (body && Object.hasOwn(body, "source")) {
        const { displayName, externalId, source, startedAt, sdk } = is.checked(body, playingBody);
        const game = recognise(world, source, externalId, displayName);
        const title = displayName ?? game?.title ?? refuse(422, "This game has no name.");
        play(world, me, {
            game: { slug: game?.slug ?? null, title },
            startedAt: Date.parse(startedAt ?? now()),
            line: sdk?.line || null,
        });
        presence.device = device.id;
        return;
    }
    const { clear, forget = false } = is.checked(body, sharingBody);
    if (clear) Object.assign(presence, { game: null, startedAt: null, line: null });
    presence.hidden = clear && forget ? true : clear ? presence.hidden : false;
}

/** A shown game fades by itself when the PC no longer says so: it repeats it every ten minutes. */
export function play(world, account, { game, startedAt = Date.now(), line = null, until = Date.now() + 25 * minute }) {
    Object.assign(presenceOf(world, account), { game, startedAt, line, until, hidden: false });
}

export function stopPlaying(world, account) {
    Object.assign(presenceOf(world, account), { game: null, startedAt: null, line: null });
}

function setActivity({ world, me, body }) {
    presenceOf(world, me).activity = is.checked(body, { kind: is.orNull(is.oneOf("VOICE", "SHARING")) }).kind;
}

const presenceOf = (world, { username }) =>
    (world.state.presence[username] ??= { game: null, startedAt: null, line: null, until: 0, activity: null, hidden: false });

function friendsActivity({ world, me }) {
    const members = friendsOf(world, me).map((account) => ({ account, presence: shownPresence(world, account) }));
    const line = (account, game, startedAt) => ({
        ...personLine(world, account),
        game: shownGame(world, game),
        startedAt: now(startedAt),
    });
    return {
        now: members
            .filter(({ presence }) => presence.game)
            .sort((a, b) => b.presence.startedAt - a.presence.startedAt)
            .map(({ account, presence }) => line(account, presence.game, presence.startedAt)),
        recent: members
            .filter(({ presence }) => !presence.game && !presence.hidden)
            .flatMap(({ account }) => {
                const [slug, last] =
                    Object.entries(account.shelf)
                        .filter(([, place]) => place.minutes > 0)
                        .sort(([, a], [, b]) => b.at - a.at)[0] ?? [];
                return last && last.at > Date.now() - 14 * 24 * 60 * minute ? [{ account, slug, at: last.at }] : [];
            })
            .sort((a, b) => b.at - a.at)
            .map(({ account, slug, at }) => line(account, { slug }, at)),
        members: members
            .map(({ account, presence }) => ({
                ...personLine(world, account),
                status: presence.game ? "PLAYING" : presence.online ? "ONLINE" : "OFFLINE",
                game: presence.game && shownGame(world, presence.game),
                since: presence.game && now(presence.startedAt),
                lastOnline: presence.online || presence.hidden ? null : now(presence.lastOnline),
                activity: presence.activity,
                detail: presence.game && presence.line,
            }))
            .sort((a, b) => rank(a) - rank(b) || a.displayName.localeCompare(b.displayName)),
    };
}

const rank = ({ status }) => ["PLAYING", "ONLINE", "OFFLINE"].indexOf(status);

/** What others may see of somebody: nothing while they keep it to themselves. */
function shownPresence(world, account) {
    const presence = presenceOf(world, account);
    const seen = world.state.devices
        .filter((device) => device.username === account.username)
        .map((device) => Date.parse(device.seenAt));
    const lastOnline = Math.max(account.seenAt ?? account.joinedAt, ...seen);
    const current = presence.until > Date.now();
    const online = !presence.hidden && (current || Date.now() - lastOnline < minute);
    return {
        hidden: presence.hidden,
        online,
        lastOnline,
        game: online && current ? presence.game : null,
        startedAt: presence.startedAt,
        line: presence.line,
        activity: online ? presence.activity : null,
    };
}

const shownGame = (world, { slug, title }) =>
    slug ? gameLine(world, gameOf(world, slug)) : { slug: null, title, coverUrl: null };

function feed({ world, me, query }) {
    const [scope, page] = [query.get("scope"), Number(query.get("page"))];
    const names = friendsOf(world, me).map(({ username }) => username);
    const belongs = { all: () => true, mine: ({ who }) => who === me.username, friends: ({ who }) => names.includes(who) }[scope];
    if (!belongs || !(page >= 1 && page <= 50)) refuse(400, "There is no such page.");
    const items = world.state.activity.filter(belongs).reverse();
    const from = (page - 1) * 20;
    return {
        items: items.slice(from, from + 20).map((item) => activityLine(world, me, item)),
        page,
        more: items.length > from + 20,
    };
}

export function activityLine(world, me, { id, type, at, who, slug, target, rating, excerpt }) {
    const person = (username) => ({ ...personLine(world, world.account(username)), you: username === me.username });
    return {
        id,
        type,
        at: now(at),
        who: person(who),
        game: slug && gameLine(world, gameOf(world, slug)),
        target: target && person(target),
        rating,
        excerpt,
    };
}
