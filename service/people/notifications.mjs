// What the bell shows.

import { randomUUID } from "node:crypto";
import { gameOf } from "../games/games.mjs";
import { refuse } from "../server/http.mjs";
import { personLine } from "./persons.mjs";
import { now } from "../world.mjs";

export const notifications = {
    "GET A/app/notifications": list,
    "GET A/app/notifications/unread-count": ({ world, me }) => ({ unread: of(world, me).filter(({ readAt }) => !readAt).length }),
    "POST A/app/notifications/read-all": ({ world, me }) => of(world, me).forEach(markRead),
    "PATCH A/app/notifications/{id}/read": ({ world, me, path }) =>
        markRead(of(world, me).find(({ id }) => id === path.id.toLowerCase()) ?? refuse(404, "There is no such notification.")),
};

export function notify(
    world,
    account,
    { type, actor = null, slug = null, ratingValue = null, watchedMinutes = null, note = null, targetId = null, at = Date.now() },
) {
    world.state.notifications.push({
        id: randomUUID(),
        to: account.username,
        type,
        actor,
        slug,
        ratingValue,
        watchedMinutes,
        note,
        targetId,
        at,
        readAt: null,
    });
}

const of = (world, me) => world.state.notifications.filter(({ to }) => to === me.username);

function markRead(notification) {
    notification.readAt ??= Date.now();
}

function list({ world, me, query }) {
    const [page, size] = [Number(query.get("page") ?? 1), Number(query.get("size") ?? 20)];
    if (!(page >= 1 && page <= 50 && size >= 1 && size <= 50)) refuse(400, "There is no such page.");
    const all = of(world, me).sort((a, b) => b.at - a.at);
    const from = (page - 1) * size;
    return {
        items: all
            .slice(from, from + size)
            .map(({ id, type, actor, slug, ratingValue, watchedMinutes, note, targetId, at, readAt }) => ({
                id,
                type,
                ratingValue,
                watchedMinutes,
                note,
                targetId,
                createdAt: now(at),
                readAt: readAt && now(readAt),
                actor: actor && personLine(world, world.account(actor)),
                game: slug && { slug, title: gameOf(world, slug).title },
            })),
        page,
        more: all.length > from + size,
    };
}
