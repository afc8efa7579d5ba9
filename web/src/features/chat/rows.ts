// The rows of a conversation: what the service holds, and behind them what is still on its way there.

import type { ChatFile, ChatMessage, GameCard } from "@/bridge";
import { runningTime } from "@/text/durations";

export interface Row extends ChatMessage {
    /** Of a message that was written here and is not known to have arrived. */
    local?: {
        reference: string;
        /** Why it did not go; null while it is on its way. */
        failed: string | null;
        /** The newest message when it was last seen on its way: one that failed stays behind that. Older versions kept none. */
        after?: number;
    };
}

export interface Draft {
    text: string;
    files: ChatFile[];
    game: GameCard | null;
}

let written = 0;

const localId = (reference: string) => `local-${reference}`;

export const newest = (rows: Row[]) => Math.max(0, ...rows.map(({ seq }) => seq));

export function localCopy(rows: Row[], username: string, { text, files, game }: Draft, replyTo?: string): Row {
    const chance = Array.from(crypto.getRandomValues(new Uint32Array(8)), (number) => (number % 36).toString(36));
    const reference = Date.now().toString(36) + chance.join("") + ++written;
    return {
        id: localId(reference),
        seq: 0,
        with: username,
        mine: true,
        kind: game ? "GAME" : "TEXT",
        body: text,
        at: new Date().toISOString(),
        files,
        game,
        locked: null,
        plain: false,
        replyTo,
        local: { reference, failed: null, after: newest(rows) },
    };
}

/** The rows with those of the messages that they lack, in order. One's own takes the place of its local copy. */
export function merged(rows: Row[], messages: ChatMessage[]) {
    const all = new Map(rows.map((row) => [row.id, row]));
    for (const message of messages) {
        if (all.has(message.id)) continue;
        // Also one that failed: it arrived, and only the answer was lost.
        if (message.reference) all.delete(localId(message.reference));
        all.set(message.id, message);
    }
    return sorted([...all.values()]);
}

export function sorted(rows: Row[]) {
    const last = newest(rows);
    // One that failed stays where it stood then: what comes later is in sight, unless it is from an earlier day.
    function placeOfLocal({ at, local }: Row) {
        if (!local!.failed) return Infinity;
        const since = local!.after === undefined ? Date.parse(at) : new Date(at).setHours(0, 0, 0, 0);
        const earlier = rows.filter((row) => row.seq && Date.parse(row.at) < since);
        const behind = Math.max(local!.after ?? 0, newest(earlier));
        return behind < last ? behind : Infinity; // of one place, what was written here comes later
    }
    const places = new Map(rows.map((row) => [row, row.seq || placeOfLocal(row)]));
    const place = (row: Row) => places.get(row)!;
    const written = ({ local, at }: Row) => (local ? Date.parse(at) : 0); // or sent again
    return rows.sort((a, b) => place(a) - place(b) || written(a) - written(b));
}

/** A row's place among the texts that one person wrote in a go. */
export type Run = "single" | "first" | "middle" | "last";

const RUN_PAUSE = 5 * 60_000;

export function daysOf(rows: Row[], now = new Date()) {
    const days: { key: string; title: string; rows: { row: Row; run: Run }[] }[] = [];
    const times = rows.map(({ at }) => new Date(at));
    const dates = times.map((time) => time.toDateString());
    const goesOn = (i: number) => {
        const [before, row] = [rows[i - 1], rows[i]];
        if (before?.kind !== "TEXT" || row?.kind !== "TEXT") return false;
        return before.mine === row.mine && dates[i - 1] === dates[i] && Math.abs(+times[i]! - +times[i - 1]!) <= RUN_PAUSE;
    };
    rows.forEach((row, i) => {
        if (dates[i] !== dates[i - 1]) {
            const again = days.some(({ key }) => key === dates[i]); // clocks differ
            days.push({ key: again ? row.id : dates[i]!, title: dayTitle(times[i]!, now), rows: [] });
        }
        const run = goesOn(i) ? (goesOn(i + 1) ? "middle" : "last") : goesOn(i + 1) ? "first" : "single";
        days.at(-1)!.rows.push({ row, run });
    });
    return days;
}

function dayTitle(day: Date, now: Date) {
    const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
    if (day.toDateString() === now.toDateString()) return "Today";
    if (day.toDateString() === yesterday.toDateString()) return "Yesterday";
    const year = day.getFullYear() === now.getFullYear() ? undefined : "numeric";
    return day.toLocaleDateString(undefined, { day: "numeric", month: "long", year });
}

export function callText({ body, mine }: Pick<Row, "body" | "mine">) {
    if (body === "declined") return mine ? "You declined the call" : "Call declined";
    if (!body.startsWith("ended:")) return mine ? "No answer" : "Missed call";
    const seconds = Math.max(0, Number.parseInt(body.slice("ended:".length)) || 0);
    return `Voice call · ${runningTime(seconds)}`;
}
