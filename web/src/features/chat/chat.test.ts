import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import type { ChatMessage } from "@/bridge";
import { fakeNative } from "../../../tests/native";

// What leaves the page to be kept comes back only with the account's keys.
let hasKeys = true;
const native = fakeNative({
    e2e_seal_kept: ({ text }: { text: string }) => (hasKeys ? btoa(text) : Promise.reject("said:No keys.")),
    e2e_open_kept: ({ sealed }: { sealed: string }) => (hasKeys ? atob(sealed) : null),
});
// What the windows hear of each other's storage.
const heard = new Set<(event: object) => void>();
vi.stubGlobal("addEventListener", (_: string, hear: () => void) => heard.add(hear));
vi.stubGlobal("removeEventListener", (_: string, hear: () => void) => heard.delete(hear));
const { callText, daysOf } = await import("./rows");
const { useConversation } = await import("./useConversation");
const { forgetConversations, keepConversation, keepingRound, keptConversation, sealOldConversations } =
    await import("@/store/conversations");
const { forgetDrafts } = await import("@/store/drafts");

const message = (seq: number, body: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
    id: `m${seq}`,
    seq,
    with: "sam",
    mine: false,
    kind: "TEXT",
    body,
    at: "2026-03-04T12:00:00Z",
    files: [],
    game: null,
    locked: null,
    plain: false,
    ...more,
});
const conversation = (...items: ChatMessage[]) => ({
    with: { username: "sam", displayName: "Sam", avatarUrl: null },
    items,
    more: false,
    canMessage: true,
});
const draft = (text: string) => ({ text, files: [], game: null });

/** The command's next call waits until the test answers it. */
function held(command: string) {
    const call = { answer: (_: unknown) => {}, refuse: (_: string) => {} };
    native.answers[command] = () => new Promise((resolve, reject) => ([call.answer, call.refuse] = [resolve, reject]));
    return call;
}

describe("a conversation", () => {
    let scope = effectScope();
    let looks = true;
    const settle = (time = 0) => vi.advanceTimersByTimeAsync(time);
    const callsOf = (name: string) => native.calls.filter(([command]) => command === name).map(([, args]) => args);

    async function open(...items: ChatMessage[]) {
        native.answers.messages_with = () => conversation(...items);
        const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
        await settle();
        return { ...chat, ids: () => chat.rows.value.map(({ id, local }) => (local ? (local.failed ?? "pending") : id)) };
    }

    function reopen(...items: ChatMessage[]) {
        scope.stop();
        scope = effectScope();
        return open(...items);
    }
    const referenceOf = ({ rows }: Awaited<ReturnType<typeof open>>) => rows.value.find(({ local }) => local)!.local!.reference;

    beforeEach(() => {
        vi.useFakeTimers();
        scope = effectScope();
        looks = true;
        native.calls.length = 0;
        forgetConversations();
        forgetDrafts();
    });
    afterEach(() => {
        scope.stop();
        vi.clearAllTimers();
    });

    it.each(["echo", "answer"])("shows a sent message once when the %s comes first", async (first) => {
        const chat = await open(message(1, "hi", { mine: true }));
        const sending = held("message_send");
        void chat.send(draft("hi"));
        const sent = message(2, "hi", { mine: true, reference: referenceOf(chat) });
        const steps = [() => native.emit("messages:new", [sent, message(3, "x", { with: "kora" })]), () => sending.answer(sent)];
        for (const step of first === "echo" ? steps : steps.reverse()) {
            step();
            await settle();
            expect(chat.ids()).toEqual(["m1", "m2"]);
        }
    });

    it("sends a failed message again under its reference, and drops it when it turns out to have arrived", async () => {
        const chat = await open(message(1, "hi", { mine: true }));
        native.answers.message_send = () => Promise.reject("offline");
        await chat.send(draft("hi"));
        await chat.load();
        expect(chat.ids()).toEqual(["m1", "Pexlo could not be reached. Check the connection."]);
        await chat.sendAgain(chat.rows.value[1]!);
        expect(callsOf("message_send")[1]).toEqual(callsOf("message_send")[0]);
        native.emit("messages:new", [message(2, "hi", { mine: true, reference: referenceOf(chat) })]);
        expect(chat.ids()).toEqual(["m1", "m2"]);
    });

    it("switches writing off when the other does not follow back", async () => {
        const chat = await open();
        native.answers.message_send = () => Promise.reject("rejected:409");
        await chat.send(draft("hi"));
        expect([chat.canMessage.value, ...chat.ids()]).toEqual([false, "You can write to people who follow you back."]);
    });

    it("takes messages again once the other follows back, and until then reads nothing for anybody", async () => {
        const closed = { ...conversation(message(1, "hi")), canMessage: false };
        const chat = await open(message(1, "hi"));
        native.answers.messages_with = () => closed;
        // The program tells of a chat that was read as it does of new messages.
        native.answers.message_read = () => native.emit("messages:changed");
        await chat.load();
        await settle(10_000);
        expect([chat.canMessage.value, callsOf("message_read").length]).toEqual([false, 1]);

        for (const event of ["friends:changed", "messages:changed"]) {
            native.answers.messages_with = () => conversation(message(1, "hi"));
            native.emit(event);
            await settle();
            expect(chat.canMessage.value).toBe(true);
            native.answers.messages_with = () => closed;
            await chat.load();
        }
        delete native.answers.message_read;
    });

    it("says that nobody has the name any more, and takes no message for them", async () => {
        const chat = await open(message(1, "bye"));
        native.answers.messages_with = () => Promise.reject("rejected:404");
        await chat.load();
        expect([chat.problem.value, chat.canMessage.value]).toEqual(["Nobody on Pexlo has this name any more.", false]);
    });

    it("keeps what came during a load, and takes the load's word for the rest", async () => {
        const chat = await open(message(1, "", { locked: "setup" }));
        const loading = held("messages_with");
        void chat.load();
        native.emit("messages:new", [message(2, "late")]);
        loading.answer(conversation(message(1, "open now")));
        await settle();
        expect(chat.rows.value.map(({ body }) => body)).toEqual(["open now", "late"]);
    });

    it("catches up with what nobody announced, and keeps earlier messages unless some between are missing", async () => {
        const chat = await open(message(3, "c"), message(4, "d"));
        const finds = async (...found: number[]) => {
            native.answers.messages_with = () => conversation(...found.map((seq) => message(seq, "")));
            native.emit("messages:missed");
            await settle();
            return chat.ids();
        };
        chat.more.value = true;
        native.answers.messages_with = () => conversation(message(1, "a"), message(2, "b"));
        await chat.loadOlder();
        expect(await finds(3, 4, 5)).toEqual(["m1", "m2", "m3", "m4", "m5"]);
        expect(await finds(8, 9)).toEqual(["m8", "m9"]);
    });

    it("is read again when its own reading had failed, not when another chat's had", async () => {
        await open(message(1, "a"));
        for (const names of [["kora"], ["kora", "sam"]]) native.emit("messages:unreadable", names);
        await settle();
        expect(callsOf("messages_with")).toHaveLength(2);
    });

    it("has no gap between what was kept and what came while it could not be read", async () => {
        await keepConversation("sam", conversation(message(1, ""), message(2, "")), keepingRound());
        native.answers.messages_with = () => Promise.reject("offline");
        const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
        await settle();
        native.emit("messages:new", [message(4, ""), message(5, "")]); // the third came before
        await settle();
        expect(chat.rows.value.map(({ id }) => id)).toEqual(["m1", "m2", "m4", "m5"]);
        native.answers.messages_with = () => ({ ...conversation(message(4, ""), message(5, "")), more: true });
        native.emit("messages:unreadable", ["sam"]);
        await settle();
        expect([chat.rows.value.map(({ id }) => id), chat.more.value]).toEqual([["m4", "m5"], true]);
    });

    it("leaves what is read further up after a failed reading", async () => {
        await keepConversation("sam", { ...conversation(message(3, ""), message(4, "")), more: true }, keepingRound());
        native.answers.messages_with = () => Promise.reject("offline");
        const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
        await settle();
        native.answers.messages_with = ({ before }: { before?: number }) =>
            before
                ? conversation(message(1, ""), message(2, ""))
                : { ...conversation(message(3, ""), message(4, "")), more: true };
        await chat.loadOlder();
        native.emit("messages:missed");
        await settle();
        expect(chat.rows.value.map(({ id }) => id)).toEqual(["m1", "m2", "m3", "m4"]);
    });

    it("leaves what is read further up when its first good reading comes late", async () => {
        await open(...[1, 2, 3, 4].map((seq) => message(seq, "")));
        await settle(1000);
        scope.stop();
        scope = effectScope();
        native.answers.messages_with = () => Promise.reject("offline");
        const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
        await settle();
        native.answers.messages_with = () => ({ ...conversation(message(4, ""), message(5, "")), more: true });
        native.emit("messages:missed");
        await settle();
        expect(chat.rows.value.map(({ id }) => id)).toEqual(["m1", "m2", "m3", "m4", "m5"]);
    });

    it("marks nothing as read before it was read, and is not tried with each message of others", async () => {
        native.answers.messages_with = () => Promise.reject("offline");
        scope.run(() => useConversation("sam", { looks: () => looks, came() {} }));
        await settle();
        native.emit("messages:new", [message(2, "b")]);
        native.emit("messages:changed");
        await settle(150);
        expect([callsOf("message_read").length, callsOf("messages_with").length]).toEqual([0, 1]);
    });

    it("keeps what came while it was refused, and later has no gap before that", async () => {
        await open(message(1, ""));
        await settle(1000);
        const refuse = () => Promise.reject("offline");
        const reopenRefused = async () => {
            scope.stop();
            scope = effectScope();
            native.answers.messages_with = refuse;
            const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
            await settle();
            return { chat, ids: () => chat.rows.value.map(({ id }) => id) };
        };
        await reopenRefused();
        native.emit("messages:new", [message(8, ""), message(9, "")]);
        await settle(1000);
        const { ids } = await reopenRefused();
        expect(ids()).toEqual(["m1", "m8", "m9"]);
        native.answers.messages_with = () => ({ ...conversation(message(9, ""), message(10, "")), more: true });
        native.emit("messages:missed");
        await settle();
        expect(ids()).toEqual(["m9", "m10"]);
    });

    it.each(["rejected:404", "rejected:409"])("is read when friends change after %s", async (refusal) => {
        native.answers.messages_with = () => Promise.reject(refusal);
        const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
        await settle();
        native.answers.messages_with = () => conversation(message(1, ""));
        native.emit("friends:changed");
        await settle();
        expect([chat.canMessage.value, chat.problem.value, chat.rows.value.length]).toEqual([true, null, 1]);
    });

    it("marks as read only what somebody saw", async () => {
        const chat = await open(message(1, "a"));
        await settle(150);
        looks = false;
        native.emit("messages:new", [message(2, "b")]);
        await settle(5000);
        expect(callsOf("message_read")).toHaveLength(1);
        chat.markRead();
        await settle(150);
        expect(callsOf("message_read")).toHaveLength(2);
    });

    it("is kept without its local copies, and not once the account has left", async () => {
        const chat = await open(...Array.from({ length: 70 }, (_, i) => message(i + 1, "a")));
        held("message_send");
        void chat.send(draft("on its way"));
        await settle(1000);
        const { items, more } = (await keptConversation("sam"))!;
        expect([items.length, items.at(-1)!.id, more]).toEqual([60, "m70", true]);

        native.emit("messages:new", [message(71, "last words")]);
        forgetConversations();
        await settle(1000);
        expect(await keptConversation("sam")).toBeNull();

        native.answers.friends_activity = native.answers.messages_with = () => Promise.reject("unpaired");
        native.emit("app:changed");
        await settle(1000);
        expect([chat.ids(), await keptConversation("sam")]).toEqual([[], null]);
    });

    it("has a message again that had not gone when it was closed, also where another window kept the chat since", async () => {
        const other = await open(message(1, "a"));
        let chat = await open(message(1, "a"));
        held("message_send");
        void chat.send(draft("hi"));
        await settle(10_000);
        native.emit("messages:new", [message(2, "hi", { mine: true })]); // written on the phone
        await settle(1000);
        expect(other.ids()).toEqual(["m1", "m2"]);
        const sent = message(3, "hi", { mine: true, reference: referenceOf(chat) });
        const later = (...items: ChatMessage[]) => reopen(message(1, "a"), message(2, "hi", { mine: true }), ...items);
        chat = await later();
        expect(chat.ids()).toEqual(["m1", "m2", "pending"]);
        await settle(65_000);
        expect(chat.ids()).toEqual(["m1", "m2", "The chat was closed before it had arrived."]);
        expect((await later()).ids()).toEqual(chat.ids());
        expect((await later(sent)).ids()).toEqual(["m1", "m2", "m3"]);
        expect((await later()).ids()).toEqual(["m1", "m2"]);
    });

    it("leaves one that failed where it stood, and what comes then in sight", async () => {
        const chat = await open(message(1, "a"));
        const sending = held("message_send");
        void chat.send(draft("hi"));
        native.emit("messages:new", [message(2, "meanwhile")]);
        sending.refuse("offline");
        await settle();
        const at = new Date().toISOString();
        native.emit("messages:new", [message(3, "from another day"), message(4, "new", { at })]);
        const failed = expect.stringContaining("could not be reached");
        expect(chat.ids()).toEqual(["m1", "m2", "m3", failed, "m4"]);
        native.answers.message_send = () => Promise.reject("offline");
        await chat.sendAgain(chat.rows.value[3]!);
        expect(chat.ids()).toEqual(["m1", "m2", "m3", "m4", failed]);
    });

    it("leaves one that never went where it was written, when the chat is opened later", async () => {
        const chat = await open(message(1, "a"));
        held("message_send");
        void chat.send(draft("one"));
        await settle(1);
        const one = message(2, "one", { mine: true, reference: referenceOf(chat), at: new Date().toISOString() });
        void chat.send(draft("two"));
        await settle();
        scope.stop();
        await settle(600_000);
        const later = await reopen(message(1, "a"), one, message(3, "new", { at: new Date().toISOString() }));
        await settle();
        expect(later.ids()).toEqual(["m1", "m2", "The chat was closed before it had arrived.", "m3"]);
    });

    it("lets an unsent message go that was removed in another window, also while it is sent again", async () => {
        const chat = await open();
        native.answers.message_send = () => Promise.reject("offline");
        await chat.send(draft("hi"));
        await settle();
        const other = await open();
        expect(other.ids()).toEqual(chat.ids());
        const again = held("message_send");
        void other.sendAgain(other.rows.value[0]!);
        const key = `pexlo.draft.unsent.sam.${referenceOf(chat)}`;
        chat.discard(chat.rows.value[0]!);
        for (const hear of heard) hear({ key, newValue: null });
        await settle();
        again.refuse("offline");
        await settle();
        expect([other.ids(), localStorage.getItem(key)]).toEqual([[], null]);
    });

    it("follows another window that sends an unsent message again", async () => {
        const chat = await open();
        const [hear] = heard;
        native.answers.message_send = () => Promise.reject("offline");
        await chat.send(draft("hi"));
        await settle();
        const other = await open();
        const key = `pexlo.draft.unsent.sam.${referenceOf(chat)}`;
        const follow = async () => {
            await settle();
            hear!({ key, newValue: localStorage.getItem(key) });
            await settle();
            return chat.ids();
        };
        let again = held("message_send");
        void other.sendAgain(other.rows.value[0]!);
        expect(await follow()).toEqual(["pending"]);
        again.refuse("rejected:400");
        expect(await follow()).toEqual(["That message cannot be sent."]);
        again = held("message_send");
        void other.sendAgain(other.rows.value[0]!);
        expect(await follow()).toEqual(["pending"]);
        const sent = message(2, "hi", { mine: true, reference: referenceOf(chat) });
        native.answers.messages_with = () => Promise.reject("offline");
        again.answer(sent);
        expect(await follow()).toEqual(["pending"]);
        expect(chat.problem.value).toBeNull();
        const reading = held("messages_with");
        void chat.load();
        expect(await follow()).toEqual(["pending"]);
        reading.refuse("offline");
        await settle();
        expect(chat.problem.value).toBe("Pexlo could not be reached. Check the connection.");
        native.emit("messages:new", [sent]);
        expect(chat.ids()).toEqual(["m2"]);
    });

    it("leaves a message removed whose first try fails after that, in a chat that was closed", async () => {
        const closed = await open();
        const sending = held("message_send");
        void closed.send(draft("hi"));
        await settle();
        const chat = await reopen();
        expect(chat.ids()).toEqual(["pending"]);
        chat.discard(chat.rows.value[0]!);
        sending.refuse("offline");
        await settle();
        expect((await reopen()).ids()).toEqual([]);
    });

    it("stands at once also without the service, and in the storage only sealed", async () => {
        localStorage.setItem("pexlo.chat.sam", JSON.stringify({ at: 1, ...conversation(message(1, "from before")) }));
        await sealOldConversations();
        native.answers.messages_with = () => Promise.reject("offline");
        const texts = async () => {
            const chat = scope.run(() => useConversation("sam", { looks: () => looks, came() {} }))!;
            await settle();
            return chat.rows.value.map(({ body }) => body);
        };
        expect(await texts()).toEqual(["from before"]);
        expect(localStorage.getItem("pexlo.chat.sam")).not.toContain("from before");
        hasKeys = false;
        expect(await texts()).toEqual([]);
        hasKeys = true;
    });

    it("keeps the forty newest, and none in the emoji lists' place", async () => {
        localStorage.setItem("pexlo.chat.recent", '["😀"]');
        for (const name of ["recent", ...Array.from({ length: 41 }, (_, i) => `user${i}`)]) {
            await keepConversation(name, conversation(), keepingRound());
            vi.advanceTimersByTime(1);
        }
        const kept = await Promise.all(["recent", "user0", "user1"].map(keptConversation));
        expect(kept.map(Boolean)).toEqual([false, false, true]);
        expect(localStorage.getItem("pexlo.chat.recent")).toBe('["😀"]');
    });
});

it("groups rows into days and runs", () => {
    const at = (day: number, minute: number, more = {}) =>
        message(1, "", { at: new Date(2026, 2, day, 23, minute).toISOString(), ...more });
    const rows = [
        at(3, 59),
        at(4, 0),
        at(4, 4),
        at(4, 9),
        at(4, 15),
        at(4, 16, { mine: true }),
        at(4, 17, { mine: true, kind: "GAME" }),
    ];
    expect(daysOf(rows, new Date(2026, 2, 4)).map((day) => [day.title, ...day.rows.map(({ run }) => run)])).toEqual([
        ["Yesterday", "single"],
        ["Today", "first", "middle", "last", "single", "single", "single"],
    ]);
});

it.each([
    ["ended:3725", true, "Voice call · 1:02:05"],
    ["ended:65", false, "Voice call · 1:05"],
    ["declined", true, "You declined the call"],
    ["missed", true, "No answer"],
    ["missed", false, "Missed call"],
])("tells the call %s", (body, mine, text) => expect(callText({ body, mine })).toBe(text));
