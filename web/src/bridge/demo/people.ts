// The people of the demonstration, and what they are up to.

import { portraitOf } from "./art";

export interface DemoPerson {
    username: string;
    displayName: string;
    avatarUrl: string | null;
    /** What they play now, by title, and since how many minutes. */
    playing?: [title: string, minutes: number];
    /** What they played last, and how many hours ago. */
    played?: [title: string, hours: number];
    status: "online" | "away" | "offline";
    says?: string;
    unread?: number;
    request?: boolean;
}

const LONG_HAIR = ["mika", "adaeze", "lin", "sunniva", "yara", "bea"];

const person = (username: string, displayName: string, more: Partial<DemoPerson> = {}): DemoPerson => ({
    username,
    displayName,
    avatarUrl: more.avatarUrl === null ? null : portraitOf(displayName, LONG_HAIR.includes(username)),
    status: "offline",
    ...more,
});

export const ME = person("robin", "Robin Ashdown", { status: "online" });

export const PEOPLE: DemoPerson[] = [
    person("mika", "Mika Sørensen", { status: "online", playing: ["Thornwake", 74], says: "the fox lied AGAIN", unread: 2 }),
    person("jonas_w", "Jonas Weller", {
        status: "online",
        playing: ["Vanta Circuit", 12],
        says: "one more round? we need a fourth",
        unread: 1,
    }),
    person("adaeze", "Adaeze Okoro", {
        status: "online",
        playing: ["Saltglass Harbor", 133],
        says: "found the third lighthouse!",
    }),
    person("petra", "Petra Nováková", {
        status: "online",
        playing: ["Kilometre Zero", 38],
        avatarUrl: null,
        says: "Zítra večer?",
    }),
    person("theo", "Theo Marchetti", { status: "away", played: ["Moonless Market", 2], says: "gg, that last card was mean" }),
    person("lin", "Lin Qiao", { status: "online", played: ["Ironmoss", 3], says: "sent you my moss layout" }),
    person("sunniva", "Sunniva Dahl", { played: ["Glacier Nine", 9], says: "Saturday works for me" }),
    person("oskar_b", "Oskar Brandt", { played: ["Dust Cathedral", 20], avatarUrl: null }),
    person("yara", "Yara Haddad", {
        status: "away",
        played: ["Parallel Choir", 26],
        says: "you have to play this with headphones",
    }),
    person("dev", "Dev Raman", { played: ["Starling Protocol", 31] }),
    person("bea", "Beatriz Lima", { played: ["Clockwork Orchard", 50], says: "my apples tick" }),
    person("fergus", "Fergus Mac Neill", { avatarUrl: null }),
];

export const STRANGER = person("nightowl_77", "Night Owl", {
    says: "hi, saw your review of Ninefold Crown",
    unread: 1,
    request: true,
});
