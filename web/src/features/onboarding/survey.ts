// What the launchers on this PC and the accounts linked on the service say about the user's games.

import { serviceDomain, type AccountLibraries, type GameSource, type LauncherScan, type LibraryGame } from "@/bridge";
import { count } from "@/text/labels";

/** The accounts' answer: on its way, or it could not be had. */
export type Accounts = AccountLibraries | "loading" | "unavailable";
/** The games of the Epic account once it has been read. This build may be unable to read it. */
export type EpicGames = LibraryGame[] | "unread" | "unavailable";

export interface LauncherRow {
    id: string;
    name: string;
    onThisPc: boolean;
    installed: number;
    /** Games that the user has here or elsewhere; null where nobody tells. */
    owned: number | null;
    /** Of those, the ones that are not installed. */
    away: number | null;
    /** The account linked on the service; its name may be unknown. */
    linked: { accountName?: string | null } | null;
    /** Its account could be linked on the service, as far as that is known. */
    linkable: boolean;
    hours: number | null;
    note: string;
    action: { label: string; primary: boolean; run: "link" | "epic" } | null;
}

const LINKABLE = ["STEAM", "BATTLENET", "XBOX", "RIOT"];

const NOTES: Partial<Record<GameSource, string>> = {
    EPIC: "The Epic launcher lists what is installed. What you own and have not installed stays in Epic’s cloud.",
    GOG: "GOG Galaxy lists what is installed. What you own and have not installed stays in GOG’s cloud.",
    UBISOFT: "Ubisoft Connect lists what is installed, and nothing about the rest of your library.",
    EA: "The EA app publishes no list, so this is a best effort: a game may be missed. It says nothing about what you own.",
    BATTLENET:
        "Blizzard and Activision games that registered themselves with the system. Battle.net does not share what you own.",
    XBOX: "Games installed to a drive; the ones the system keeps locked away cannot be read, and the Xbox app does not share what you own.",
};

export function launcherRow(scan: LauncherScan, accounts: Accounts, epic: EpicGames): LauncherRow {
    const known = typeof accounts === "object" ? accounts : null;
    const linked = known?.linked.find(({ provider }) => provider === scan.id) ?? null;
    const row = {
        id: scan.id,
        name: scan.name,
        onThisPc: scan.found,
        installed: scan.games,
        linked,
        linkable: LINKABLE.includes(scan.id) && accounts !== "unavailable",
        hours: scan.minutes !== null && scan.games > 0 ? Math.round(scan.minutes / 60) : null,
        ...ownedOf(scan, known, epic),
    };
    return { ...row, ...adviceFor(scan, row, accounts, epic) };
}

function ownedOf({ id, ids }: LauncherScan, accounts: AccountLibraries | null, epic: EpicGames) {
    if (id === "EPIC" && typeof epic === "object")
        return { owned: epic.length, away: epic.filter(({ installed }) => !installed).length };
    const entry = accounts?.owned.find(({ source }) => source === id);
    if (!entry) return { owned: null, away: null };
    const theirs = new Set(entry.externalIds);
    return { owned: entry.games, away: entry.games - ids.filter((one) => theirs.has(one)).length };
}

type Advice = Pick<LauncherRow, "note" | "action">;

function adviceFor(
    scan: LauncherScan,
    row: Pick<LauncherRow, "owned" | "away" | "linked">,
    accounts: Accounts,
    epic: EpicGames,
): Advice {
    const { owned, linked } = row;
    const here = (owned ?? 0) - (row.away ?? 0);

    if (scan.id === "STEAM") {
        if (owned !== null) {
            return {
                note: `You own ${count(owned, "game")} on Steam; ${here} of them ${here === 1 ? "is" : "are"} installed on this PC.`,
                action: null,
            };
        }
        if (accounts === "loading") return { note: scan.note, action: null };
        if (!linked) {
            return {
                note: `Link Steam on ${serviceDomain} to see the games you own and have not installed.`,
                action: { label: "Link Steam", primary: true, run: "link" },
            };
        }
        return typeof accounts === "object" && accounts.status === "PROFILE_PRIVATE"
            ? {
                  note: "Your Steam profile keeps its game details private, so Pexlo cannot see what you own and have not installed.",
                  action: { label: "How to show them", primary: false, run: "link" },
              }
            : { note: "Pexlo could not read your Steam library just now. What is installed on this PC is below.", action: null };
    }

    if (scan.id === "EPIC" && epic !== "unavailable") {
        return owned !== null
            ? {
                  note: `${count(owned, "game")} on your Epic account; ${here} of them installed here.`,
                  action: { label: "Read again", primary: false, run: "epic" },
              }
            : {
                  note: "Epic keeps what you own in its own cloud. Sign in to Epic once and Pexlo reads it: the games you have installed and the ones you have not.",
                  action: { label: "Sign in to Epic", primary: true, run: "epic" },
              };
    }

    const offersLink = LINKABLE.includes(scan.id) && !linked && accounts !== "loading";
    return {
        note: NOTES[scan.id as GameSource] ?? scan.note,
        action: offersLink ? { label: `Link on ${serviceDomain}`, primary: false, run: "link" } : null,
    };
}

export function summaryOf(rows: LauncherRow[]) {
    return {
        installed: rows.reduce((sum, row) => sum + row.installed, 0),
        launchers: rows.filter((row) => row.onThisPc).length,
        away: rows.reduce((sum, row) => sum + (row.away ?? 0), 0),
    };
}
