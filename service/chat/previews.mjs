// What a chat shows of a link before anybody opens it. This service never fetches a page: it knows its own site
// and makes up the pages of the addresses that are reserved for examples.

import { createHash } from "node:crypto";
import { drawView } from "../games/drawings.mjs";
import { picture } from "../games/games.mjs";
import { anyone, refuse } from "../server/http.mjs";

export const previews = {
    "GET A/app/link-previews": preview,
    "GET A/app/link-previews/image/{id}": anyone(({ world, path }) => {
        if (!/^[0-9a-f]{16}$/i.test(path.id)) refuse(404, "There is no such picture.");
        const games = Object.values(world.state.games);
        return picture(drawView(games[parseInt(path.id.slice(0, 6), 16) % games.length], 1));
    }),
    // There is no search for moving pictures here: the program hides its place.
    "GET A/app/gifs": () => ({ available: false, items: [] }),
};

// A lone "%" stands for itself.
function readable(path) {
    try {
        return decodeURIComponent(path);
    } catch {
        return path;
    }
}

function preview({ world, query }) {
    const address = query.get("url") ?? refuse(400, "Which address?");
    const url = URL.canParse(address) ? new URL(address) : refuse(400, "This is no address.");
    const known = url.origin === world.origin || /(^|\.)(example\.(com|net|org)|example)$/.test(url.hostname);
    if (!known) return undefined;
    const words = readable(url.pathname)
        .split("/")
        .at(-1)
        .replace(/\.\w+$/, "")
        .replace(/[-_]+/g, " ")
        .trim();
    const mark = createHash("sha256").update(address).digest("hex");
    return {
        url: address,
        siteName: url.hostname.replace(/^www\./, ""),
        title: words ? words[0].toUpperCase() + words.slice(1) : url.hostname,
        description: words ? `Everything about ${words}, and then some.` : null,
        image: mark.slice(0, 16),
        color: `#${mark.slice(16, 22)}`,
    };
}
