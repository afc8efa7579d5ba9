// What each release brought, and when the user is told.

import { ref, watch } from "vue";
import { program } from "@/store";
import { RELEASES, type Release } from "./releases";

const SEEN = "pexlo.whatsnew.seen";

export type NoteKind = "new" | "changed" | "removed";
export const NOTE_KINDS: Record<NoteKind, string> = { new: "New", changed: "Changed", removed: "Removed" };

export interface Note {
    kind: NoteKind;
    /** The few words that say it all; null where the text has none. */
    lead: string | null;
    body: string;
}

/** The notes being shown: those of this version, or of all. */
export const notes = ref<"latest" | "all" | null>(null);

/** The notes of a version; what follows a "-" in it names a build. */
export function releaseFor(version: string): Release | null {
    const plain = version.split("-")[0];
    return RELEASES.find((release) => release.version === plain) ?? null;
}

/** "[changed] Faster start: the library opens at once." */
export function parseItem(text: string): Note {
    const tag = text.match(/^\[(new|changed|removed)\]\s+/);
    const kind = (tag?.[1] ?? "new") as NoteKind;
    const rest = text.slice(tag?.[0].length ?? 0);
    const at = rest.indexOf(": ");
    const lead = rest.slice(0, Math.max(0, at));
    if (at <= 2 || lead.length > 56 || /[.!?]/.test(lead)) return { kind, lead: null, body: rest };
    const body = rest.slice(at + 2);
    return { kind, lead, body: body.charAt(0).toUpperCase() + body.slice(1) };
}

const MONTHS = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** "2026-11-04" as "4 Nov 2026"; anything else as it stands. */
export function formatDate(text: string) {
    const [year, month, day] = text.split("-").map(Number);
    const name = month && MONTHS[month - 1];
    return year && name && day ? `${day} ${name} ${year}` : text;
}

/** A note in one short line. */
export function headline(text: string) {
    const { lead, body } = parseItem(text);
    if (lead) return lead;
    const sentence = body.split(/(?<=[.!?])\s/)[0]!.trim();
    return sentence.length <= 64 ? sentence.replace(/\.$/, "") : `${sentence.slice(0, 61).trimEnd()}...`;
}

/** Shows the notes once after each update, and nothing on the very first run. */
export function startNotes() {
    watch(
        () => program.app?.version,
        (version) => {
            if (!version || notes.value) return;
            const release = releaseFor(version);
            const seen = localStorage.getItem(SEEN);
            if (seen === null) localStorage.setItem(SEEN, release?.version ?? version);
            else if (release && seen !== release.version) notes.value = "latest";
        },
        { immediate: true },
    );
}

export function closeNotes() {
    const release = releaseFor(program.app?.version ?? "");
    if (release) localStorage.setItem(SEEN, release.version);
    notes.value = null;
}
