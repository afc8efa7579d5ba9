// What the panel shows, and which conversation is open in it.

import { onScopeDispose, reactive, watch } from "vue";
import { invoke, listen, type ChatMessage, type ChatSummary, type FriendMember, type OverlayPanel } from "@/bridge";
import { shortDuration } from "@/text/durations";
import { errorText } from "@/text/errors";
import { summaryOf } from "@/text/messages";

/** `isWritten` tells whether something is written in the open conversation. */
export function usePanel(isWritten: () => boolean) {
    const panel = reactive({
        content: null as OverlayPanel | null,
        /** Null until the first answer. */
        friends: null as FriendMember[] | null,
        threads: null as ChatSummary[] | null,
        problem: null as string | null,
        selected: null as string | null,
        /** Until a conversation is chosen, or the person does something in the one that is there. */
        opening: true,
    });
    let waiting: ReturnType<typeof setTimeout> | undefined;
    let round = 0;

    function load() {
        const mine = ++round;
        const take = <T>(answer: Promise<T>, use: (value: T) => void) =>
            answer.then(
                (value) => mine === round && use(value),
                (failure) => (panel.problem = errorText(failure)),
            );
        void take(invoke("overlay_panel"), (content) => (panel.content = content));
        void take(invoke("friends_activity"), ({ members }) => (panel.friends = members));
        void take(invoke("message_inbox"), ({ items }) => {
            panel.threads = items;
            // Whatever the person does there by then: the next letters are not to reach somebody else. What is new there
            // counts as read already.
            const hasNews = items.some((thread) => thread.with.username === panel.selected && thread.unread > 0);
            const stays = panel.selected && (!panel.opening || isWritten() || hasNews);
            panel.opening = false;
            if (stays) return;
            // What a stranger asks waits until somebody wants to see it.
            const friends = items.filter(({ request }) => !request);
            const unread = friends.find((thread) => thread.unread > 0);
            panel.selected = unread?.with.username ?? panel.selected ?? friends[0]?.with.username ?? null;
        });
    }

    // Hidden, it opens no conversation: that would count as read.
    function loadSoon() {
        clearTimeout(waiting);
        waiting = setTimeout(() => globalThis.document?.hidden || load(), 400);
    }

    // What was open has been read.
    watch(
        () => panel.selected,
        (_, before) => {
            panel.opening = false;
            const left = panel.threads?.find((thread) => thread.with.username === before);
            if (left) left.unread = 0;
        },
        { flush: "sync" },
    );

    const stops = [
        listen("overlay:open", () => {
            panel.opening = true;
            load();
        }),
        listen("overlay:voice", (voice) => panel.content && (panel.content.voice = voice)),
        listen("messages:new", loadSoon),
        listen("friends:changed", loadSoon),
    ];
    onScopeDispose(() => {
        for (const stop of stops) stop();
        clearTimeout(waiting);
    });
    load();
    return panel;
}

/** "59 min this session · 1.5 h in total" */
export function sessionLine(startedAt: string, minutesBefore: number, now: number) {
    const minutes = Math.max(0, (now - Date.parse(startedAt)) / 60_000) || 0;
    const whole = Math.floor(minutes);
    const length = whole < 60 ? `${whole} min` : `${Math.floor(whole / 60)} h ${whole % 60} min`;
    const session = whole < 1 ? "Just started" : `${length} this session`;
    const total = shortDuration(minutesBefore + minutes);
    return total ? `${session} · ${total} in total` : session;
}

export function lastLine(last: ChatMessage) {
    if (last.kind === "CALL" && !last.locked) return last.body.startsWith("missed") ? "Missed call" : "Call";
    const said = last.files.length === 1 && !last.body.trim() && !last.locked ? "A file" : summaryOf(last).trim();
    return said && last.mine ? `You: ${said}` : said;
}

export function friendLine({ status, game, activity }: FriendMember) {
    if (status === "PLAYING") return game?.title ?? "Playing";
    return activity === "VOICE" ? "In a voice channel" : activity === "SHARING" ? "Sharing a screen" : "Online";
}
