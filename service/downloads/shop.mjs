// The shop's window: what is on offer, and who owns it.

import { coverOf } from "../games/games.mjs";
import { refuse } from "../server/http.mjs";

export const shop = {
    "GET A/store/games": ({ world, me }) => Object.keys(world.state.apps).map((id) => offer(world, me, id)),
    "POST A/store/apps/{app}/claim": claim,
    // The studios have sent no builds to this machine.
    "GET A/store/apps/{app}/release": ({ world, path }) =>
        refuse(404, `There is no build of ${titleOf(world, path.app)} for this PC yet.`),
};

const appOf = (world, id) =>
    Object.hasOwn(world.state.apps, id) ? world.state.apps[id] : refuse(404, "The shop does not have this game.");
const titleOf = (world, id) => world.state.games[appOf(world, id).slug].title;

function offer(world, me, id) {
    const { slug, version, size, pricing } = appOf(world, id);
    const game = world.state.games[slug];
    return {
        app: id,
        slug,
        title: game.title,
        coverUrl: coverOf(world, game),
        version,
        size,
        pricing,
        owned: me.owned.includes(id),
    };
}

function claim({ world, me, path }) {
    if (appOf(world, path.app).pricing !== "FREE") refuse(409, "This game has to be bought on the web site.");
    if (!me.owned.includes(path.app)) me.owned.push(path.app);
    return offer(world, me, path.app);
}
