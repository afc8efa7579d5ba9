// The little that a chat asks about servers.

import { PEOPLE } from "./people";

const SERVER = { id: "moss", name: "Moss Club", icon: null, iconUrl: null, color: "#38bdf8" };

export function communityAnswer(path: string) {
    if (path.endsWith("/servers")) return [SERVER];
    if (path.endsWith("/emojis")) return [];
    if (path.endsWith("/join")) return SERVER;
    if (path.endsWith("/moss-club")) return { ...SERVER, online: 4, members: 31, since: "2024-05-02T10:00:00Z", joined: false };
    if (!path.endsWith("/card")) throw "said:Invite not found";
    const people = PEOPLE.slice(0, 3);
    return { kind: "VOICE", name: "Greenhouse", serverName: SERVER.name, serverColor: SERVER.color, inside: 3, limit: 8, people };
}
