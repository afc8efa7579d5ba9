// One conversation for as long as its view stands: read, kept up to date, written to, and kept on this PC.

import { getCurrentScope, onScopeDispose, ref, shallowRef, watch } from "vue";
import { invoke, type ChatMessage, type ChatPerson } from "@/bridge";
import { listenWhileShown } from "@/bridge/listening";
import { forgetConversations, keepConversation, keepingRound, keptConversation } from "@/store/conversations";
import { errorText } from "@/text/errors";
import { forgetDrafts, keepDraft, keptDraft, keptDrafts, whenDraftChanges } from "@/store/drafts";
import { localCopy, merged, newest, sorted, type Draft, type Row } from "./rows";

const REFUSALS = new Map([
    ["rejected:409", "You can write to people who follow you back."],
    ["rejected:400", "That message cannot be sent."],
    ["rejected:404", "One of the files or the game is no longer there."],
]);

const CLOSED = "The chat was closed before it had arrived.";
const LONGEST_SENDING = 65_000; // it waits for those before it, asks for the keys, and goes

export interface Reader {
    /** Somebody sees what comes now. */
    looks(): boolean;
    /** Messages have joined the rows, and are not drawn yet. */
    came(messages: ChatMessage[]): void;
    /** The account has left this PC, and the conversation is forgotten. */
    signedOut?(): void;
}

export function useConversation(username: string, reader: Reader) {
    const person = shallowRef<ChatPerson | null>(null);
    const rows = shallowRef<Row[]>([]);
    const canMessage = ref(false);
    const more = ref(false);
    const loading = ref(false);
    const problem = ref<string | null>(null);
    const typing = ref(false);

    let loads = 0;
    let wasRead = false; // until then there may be gaps between what was kept and what came since
    let keptTo = 0; // the newest message before which nothing is missing
    let cameDuringLoad: ChatMessage[] = [];
    let round = keepingRound();
    let unread = false;
    let asking = false;
    let typingTold = -Infinity;
    let sending: Promise<unknown> = Promise.resolve();
    const timers = { read: 0, typing: 0, keep: 0 };
    const scope = getCurrentScope()!;

    async function showKept() {
        const roundBefore = round;
        const kept = await keptConversation(username);
        if (!kept || person.value || roundBefore !== keepingRound()) return;
        person.value = kept.with;
        canMessage.value = kept.canMessage;
        more.value = kept.more;
        keptTo = kept.readTo ?? 0; // earlier versions also kept what came behind a gap
        rows.value = merged(kept.items, rows.value);
    }

    // Each by itself, for other windows keep the same conversation without it.
    const unsent = `unsent.${username}.`;
    const keepUnsent = (copy: Row) => void keepDraft(unsent + copy.local!.reference, JSON.stringify(copy));
    const forgetUnsent = (copy: Row) => void keepDraft(unsent + copy.local!.reference, "");
    const isShown = (copy: Row) => rows.value.some(({ id }) => id === copy.id);

    /** What was written here, or in another window, and is not known to have arrived. */
    async function showUnsent(load = Promise.resolve()) {
        const roundBefore = keepingRound();
        await keptShown;
        const copies = (await keptDrafts(unsent)).map((text) => JSON.parse(text) as Row).filter((copy) => !isShown(copy));
        if (!copies.length || roundBefore !== keepingRound()) return;
        rows.value = merged(copies, rows.value);
        await load;
        copies.filter((copy) => !isShown(copy)).forEach(forgetUnsent);
        await seeEnd(copies.filter(({ local }) => !local!.failed));
    }

    /** The window that was sending them may have gone, and the line not have told that they arrived. */
    async function seeEnd(copies: Row[]) {
        const left = Math.max(...copies.map(({ at }) => Date.parse(at))) + LONGEST_SENDING - Date.now();
        await new Promise((resolve) => setTimeout(resolve, Math.min(left, LONGEST_SENDING)));
        const isOpen = (copy: Row) => rows.value.includes(copy); // else its end was seen
        if (!scope.active || !copies.some(isOpen)) return;
        await load({ keepEarlier: true });
        for (const copy of copies.filter(isOpen)) {
            const kept = await keptDraft(unsent + copy.local!.reference);
            const { reference, failed, after = 0 } = (kept ? (JSON.parse(kept) as Row) : copy).local!;
            const latest = Date.parse(copy.at) + LONGEST_SENDING;
            // Written before it, they may have arrived while nobody looked.
            const before = rows.value.filter((row) => row.reference && row.reference < reference && Date.parse(row.at) < latest);
            mark(copy, failed ?? CLOSED, { after: Math.max(after, newest(before)) });
        }
    }

    /** Another window has removed it, or sends it. */
    async function follow(name: string, isKept: boolean) {
        const copy = rows.value.find(({ local }) => local && name === unsent + local.reference);
        if (!copy) return;
        if (isKept) {
            const kept = await keptDraft(name);
            const now = kept && (JSON.parse(kept) as Row);
            if (!now || now.local!.failed === CLOSED) return; // each window finds that out itself
            rows.value = sorted(rows.value.map((row) => (row.id === now.id ? now : row)));
            if (!now.local!.failed) await seeEnd([now]);
        } else {
            if (copy.local!.failed) discard(copy); // removed, or it had arrived after all
            if (loading.value) return; // somebody waits for that reading
            const before = problem.value;
            await load({ keepEarlier: true });
            if (loading.value) return;
            if (problem.value)
                problem.value = before; // nobody here has asked for anything
            else discard(copy);
        }
    }

    /** Takes the service's word for everything that it tells. */
    async function load({ keepEarlier = false } = {}) {
        const number = ++loads;
        const roundBefore = keepingRound();
        cameDuringLoad = [];
        loading.value = true;
        try {
            const answer = await invoke("messages_with", { username });
            if (number !== loads) return;
            round = roundBefore;
            person.value = answer.with;
            canMessage.value = answer.canMessage;
            const [first] = answer.items;
            const hasGap = !wasRead && (first?.seq ?? 0) > keptTo;
            const goesOn = keepEarlier && !hasGap && !!first && rows.value.some(({ id }) => id === first.id);
            const earlier = goesOn ? rows.value.filter(({ seq }) => seq > 0 && seq < first.seq) : [];
            if (!earlier.length) more.value = answer.more;
            problem.value = null;
            wasRead = true;
            const all = new Map([...cameDuringLoad, ...answer.items].map((message) => [message.id, message]));
            rows.value = merged([...earlier, ...rows.value.filter((row) => row.local)], [...all.values()]);
            unread = true;
            if (number === 1 || reader.looks()) markRead();
        } catch (failure) {
            if (number !== loads) return;
            const gone = failure === "rejected:404";
            if (gone) canMessage.value = false;
            problem.value = gone ? "Nobody on Pexlo has this name any more." : errorText(failure);
            if (failure === "unpaired") forget();
        }
        loading.value = false;
    }

    /** Whoever could not be written to may have followed again, or a request was accepted. */
    async function askWhetherOpen() {
        if (asking || loading.value) return;
        if (!wasRead) return load({ keepEarlier: true }); // it was refused
        if (canMessage.value) return;
        asking = true;
        const number = loads;
        const answer = await invoke("messages_with", { username }).catch(() => null);
        asking = false;
        if (number === loads && answer?.canMessage) canMessage.value = true;
    }

    async function loadOlder() {
        if (!wasRead && !loading.value) await load({ keepEarlier: true }); // later it would take away what is being read
        const before = rows.value.find(({ seq }) => seq > 0)?.seq;
        if (!wasRead || loading.value || !more.value || !before) return;
        const number = loads;
        loading.value = true;
        try {
            const answer = await invoke("messages_with", { username, before });
            if (number !== loads) return;
            more.value = answer.more;
            problem.value = null;
            rows.value = merged(rows.value, answer.items);
        } catch (failure) {
            if (number !== loads) return;
            problem.value = errorText(failure);
        }
        loading.value = false;
    }

    function take(messages: ChatMessage[]) {
        const shown = new Set(rows.value.map(({ id }) => id));
        const fresh = messages.filter((message) => message.with === username && !shown.has(message.id));
        if (!fresh.length) return;
        if (loading.value) cameDuringLoad.push(...fresh);
        rows.value = merged(rows.value, fresh);
        reader.came(fresh);
        if (fresh.every(({ mine }) => mine)) return;
        typing.value = false;
        unread = true;
        if (reader.looks()) markRead();
    }

    /** Tells the service, when there is something to tell. */
    function markRead() {
        if (!unread || !wasRead) return; // some may not stand here yet
        clearTimeout(timers.read);
        timers.read = window.setTimeout(() => {
            unread = false;
            invoke("message_read", { username }).catch(() => (unread = true));
        }, 150);
    }

    function send(draft: Draft, replyTo: Row | null = null) {
        if (!canMessage.value) return;
        const copy = localCopy(rows.value, username, draft, replyTo && !replyTo.local ? replyTo.id : undefined);
        rows.value = [...rows.value, copy];
        keepUnsent(copy); // the chat may be closed before it has gone
        return deliver(copy);
    }

    /** Under the same reference: the service takes it once, however often it comes. */
    function sendAgain(copy: Row) {
        if (!canMessage.value) return;
        const again = { ...copy, at: new Date().toISOString() };
        mark(again, null);
        return deliver(again);
    }

    async function deliver(copy: Row) {
        const roundBefore = keepingRound();
        const earlier = sending;
        const answer = invoke("message_send", {
            to: username,
            body: copy.body,
            reference: copy.local!.reference,
            files: copy.files.map(({ id }) => id),
            game: copy.game?.slug,
            replyTo: copy.replyTo,
        });
        sending = Promise.allSettled([earlier, answer]);
        try {
            const sent = await answer;
            forgetUnsent(copy);
            if (loading.value) cameDuringLoad.push(sent);
            const all = sorted([...rows.value.filter(({ id }) => id !== copy.id && id !== sent.id), sent]);
            // One that arrived long ago waits among the earlier ones.
            const isEarlier = more.value && all.find(({ seq }) => seq > 0) === sent;
            rows.value = isEarlier ? all.filter((row) => row !== sent) : all;
        } catch (failure) {
            await earlier; // they end in their order, but their answers may not, and it stays behind them
            if (failure === "rejected:409") canMessage.value = false;
            // After this view was closed, the next one may have removed it or seen it arrive.
            if (!scope.active && !(await keptDraft(unsent + copy.local!.reference))) return;
            mark(copy, REFUSALS.get(String(failure)) ?? errorText(failure), { roundBefore });
        }
    }

    function mark(copy: Row, failed: string | null, { after = newest(rows.value), roundBefore = keepingRound() } = {}) {
        if (!isShown(copy)) return; // It arrived, and only the answer was lost.
        const marked = { ...copy, local: { ...copy.local!, failed, after } };
        rows.value = sorted(rows.value.map((row) => (row.id === copy.id ? marked : row)));
        if (roundBefore === keepingRound()) keepUnsent(marked); // or the next account would find it
    }

    function discard(copy: Row) {
        rows.value = rows.value.filter(({ id }) => id !== copy.id);
    }

    function tellTyping() {
        if (!canMessage.value || Date.now() - typingTold < 3000) return;
        typingTold = Date.now();
        invoke("message_typing", { username }).catch(() => {});
    }

    // The main window may not be there to tidy up.
    function forget() {
        forgetConversations();
        forgetDrafts();
        rows.value = [];
        canMessage.value = more.value = false;
        reader.signedOut?.();
    }

    function keep() {
        timers.keep = 0;
        if (!person.value || loading.value) return;
        const readTo = wasRead ? newest(rows.value) : keptTo;
        const conversation = { with: person.value, items: rows.value, more: more.value, canMessage: canMessage.value, readTo };
        void keepConversation(username, conversation, round);
    }

    watch(
        rows,
        (now, before) => before.forEach((row) => row.local && !now.some(({ id }) => id === row.id) && forgetUnsent(row)),
        { flush: "sync" },
    );
    watch([rows, canMessage, more, loading], () => {
        clearTimeout(timers.keep);
        timers.keep = window.setTimeout(keep, 1000);
    });
    listenWhileShown("messages:new", take);
    listenWhileShown("messages:typing", (names) => {
        if (!names.includes(username)) return;
        typing.value = true;
        clearTimeout(timers.typing);
        timers.typing = window.setTimeout(() => (typing.value = false), 6000);
    });
    // Whoever reads further up stays there.
    const catchUp = () => showUnsent(load({ keepEarlier: true }));
    listenWhileShown("messages:missed", catchUp);
    listenWhileShown("messages:unreadable", (names) => names.includes(username) && catchUp());
    listenWhileShown("friends:changed", askWhetherOpen);
    listenWhileShown("messages:changed", () => wasRead && askWhetherOpen());
    // A chat's window may not ask who is signed in, but hears "unpaired" like any other.
    listenWhileShown("app:changed", async () => {
        const answer = await invoke("friends_activity").catch(String);
        if (answer === "unpaired" || problem.value) await load({ keepEarlier: true });
    });
    onScopeDispose(() => {
        if (timers.keep) keep();
        clearTimeout(timers.keep);
        clearTimeout(timers.typing);
    });

    onScopeDispose(whenDraftChanges(follow));
    const keptShown = showKept();
    void showUnsent(load());
    return {
        person,
        rows,
        canMessage,
        more,
        loading,
        problem,
        typing,
        load,
        showUnsent,
        askWhetherOpen,
        loadOlder,
        markRead,
        send,
        sendAgain,
        discard,
        tellTyping,
    };
}
