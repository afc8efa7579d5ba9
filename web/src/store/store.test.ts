import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { AppStateRecord, GameCard, LibraryGame } from "@/bridge";
import { fakeNative } from "../../tests/native";

const app = (more: object = {}) =>
    ({
        paired: true,
        settings: { closeToTray: true, onboarded: true },
        epic: { importedAt: null, games: 0 },
        ...more,
    }) as AppStateRecord;
const hill = { slug: "hill", title: "The Hill", yourRating: 6, status: "PLAYED" } as GameCard;

const native = fakeNative({
    app_state: () => app(),
    library_local: () => [{ key: "STEAM:1", pexlo: hill } as LibraryGame],
    library_pexlo: () => [hill],
    friends_activity: () => ({ now: [], recent: [], members: [{ username: "mika" }] }),
    message_inbox: () => ({
        items: [
            { with: { username: "mika" }, unread: 2, request: false },
            { with: { username: "stranger" }, unread: 1, request: true },
        ],
    }),
    module_installed: () => [],
    shop_rows: () => [],
    premium_overview: () => ({ active: true, plan: "MAX" }),
    notifications_unread: () => ({ unread: 3 }),
});
const store = await import("./index");
const { pictureRound } = await import("@/text/pictures");

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());
const settle = () => vi.advanceTimersByTimeAsync(1);

it.each([
    ["said: That file could not be opened.", "That file could not be opened."],
    ["rejected:409", "Something went wrong on the server. Try again in a moment."],
    ["rejected:415", "That file is too big to show here. Save it instead."],
    ["offline", "Pexlo could not be reached. Check the connection."],
    ["Command x Not Allowed by ACL", "This part of Pexlo may not do that yet. It works after the next update."],
    ["epic:refused:429", "Epic asked for a pause. Try again in a few minutes."],
    ["epic:refused:503", expect.stringMatching(/^Epic refused the request \(503\)\. /)],
    ["epic:other", expect.stringMatching(/^Epic refused the request\. /)],
])("the failure %s reads well", (failure, sentence) => {
    expect(store.errorText(failure)).toEqual(sentence);
});

it("walks back and forth, and takes the same place once", () => {
    store.go("friends");
    store.openGame({ slug: "hill", title: "The Hill" });
    store.openGame({ slug: "hill", title: "The Hill" });
    store.search("oak");
    store.search("oaks");
    store.goBack();
    expect(store.place.value).toMatchObject({ view: "friends", open: { slug: "hill" } });
    store.goBack();
    expect(store.place.value).toEqual({ view: "friends", open: null });
    store.goForward();
    store.go("library");
    expect([store.canGoForward.value, store.query.value]).toEqual([false, "oaks"]);
    store.forgetTrail();
});

it("tells games apart that have nothing but a title", () => {
    store.openGame({ title: "One" });
    store.openGame({ title: "Another" });
    expect(store.place.value.open?.title).toBe("Another");
    store.forgetTrail();
});

it("forgets nothing while the program cannot tell who is signed in", async () => {
    const answer = native.answers.app_state!;
    native.answers.app_state = () => {
        throw "offline";
    };
    localStorage.setItem("pexlo.chat.favorites", "[]");
    await store.startStore();
    expect([store.program.ready, store.program.problem, localStorage.getItem("pexlo.chat.favorites")]).toEqual([
        false,
        "Pexlo could not be reached. Check the connection.",
        "[]",
    ]);

    // As while the keyring asks for its password; and where another one has signed in while no page was there.
    for (const [state, kept] of [
        [{ paired: true, history: "1" }, "[]"],
        [{ paired: false, history: "1" }, "[]"],
        [{ paired: true, history: "2" }, null],
    ] as const) {
        native.answers.app_state = () => app(state);
        await store.startStore();
        await settle();
        expect(localStorage.getItem("pexlo.chat.favorites")).toBe(kept);
    }
    native.answers.app_state = answer;
});

describe("signed in", () => {
    it("knows the account, and forgets everything of it when it is signed out", async () => {
        await store.startStore();
        await settle();
        expect(store.program).toMatchObject({ ready: true, plan: "MAX" });
        expect([...store.unread.value]).toEqual([["mika", 2]]);
        expect([store.library.shelf.length, store.bell.unread, store.friends.members.length]).toEqual([1, 3, 1]);
        localStorage.setItem("pexlo.chat.mika", "[]");
        localStorage.setItem("pexlo.chat.recent", "[]");

        native.answers.app_state = () => app({ paired: false });
        native.emit("app:changed");
        await settle();
        expect(store.program.plan).toBe("FREE");
        expect([store.library.shelf, store.chats.items, store.friends.members, store.bell.unread]).toEqual([[], [], [], 0]);
        expect([localStorage.getItem("pexlo.chat.mika"), localStorage.getItem("pexlo.chat.recent")]).toEqual([null, null]);

        native.answers.app_state = () => app();
        native.emit("app:changed");
        await settle();
        expect([store.library.shelf.length, store.friends.members.length]).toEqual([1, 1]);
    });

    it("opens the game or the person that something outside asked for", async () => {
        native.answers.take_open_request = () => ["@mika", ""];
        native.emit("open:game");
        await settle();
        expect(store.place.value.view).toBe("person:mika");
        native.answers.take_open_request = () => ["hill", "The Hill"];
        native.emit("open:game");
        await settle();
        expect(store.place.value.open).toEqual({ slug: "hill", key: null, title: "The Hill" });
    });

    it("looks into the inbox once when a message comes and is read at once", async () => {
        native.calls.length = 0;
        for (let i = 0; i < 2; i++) {
            native.emit("messages:changed");
            await vi.advanceTimersByTimeAsync(250);
        }
        await vi.advanceTimersByTimeAsync(1000);
        expect(native.calls).toEqual([["message_inbox"]]);
    });

    it("reads the chats anew once the keys are there that open them", async () => {
        const reads = { restore: [], ready: [["message_inbox"]] };
        for (const [state, calls] of Object.entries(reads)) {
            native.answers.e2e_status = () => ({ state });
            native.calls.length = 0;
            native.emit("e2e:changed");
            await vi.advanceTimersByTimeAsync(1000);
            expect(native.calls).toEqual([["e2e_status"], ...calls]);
        }
    });

    it("shows a rating at once and takes back what the service refuses", async () => {
        native.answers.rate_game = () => {
            throw "offline";
        };
        const rating = store.rate("hill", 9);
        const ratings = () => [store.library.local[0]!.pexlo!.yourRating, store.library.shelf[0]!.yourRating];
        expect(ratings()).toEqual([9, 9]);
        expect(await rating).toBe(false);
        expect(ratings()).toEqual([6, 6]);
        expect(store.notice.value).toEqual({
            text: "Could not save that rating. Pexlo could not be reached. Check the connection.",
            error: true,
        });
    });

    it("shows a rating that was given in another window, without fetching the shelf", async () => {
        native.answers.library_local = () => [{ key: "STEAM:1", pexlo: { ...hill, yourRating: 8 } }];
        native.calls.length = 0;
        native.emit("library:changed");
        await settle();
        expect(store.library.shelf[0]!.yourRating).toBe(8);
        expect(native.calls).toEqual([["library_local"]]);
    });

    it.each(["friends:changed", "messages:missed"])(
        "reads what could not be read once %s tells that the service is back",
        async (event) => {
            const { friends_activity, library_pexlo } = native.answers;
            native.answers.friends_activity = native.answers.library_pexlo = () => {
                throw "offline";
            };
            await Promise.all([store.readFriends(), store.readShelf()]);
            expect(store.library.shelfProblem).not.toBeNull();
            Object.assign(native.answers, { friends_activity, library_pexlo });
            const round = pictureRound.value;
            native.emit(event);
            await settle();
            expect(pictureRound.value).toBeGreaterThan(round);
            expect(store.library.shelfProblem).toBeNull();
        },
    );

    it.each(["library_pexlo", "activity_feed"] as const)("does so too where only %s had failed", async (command) => {
        const answer = { library_pexlo: () => [], activity_feed: () => ({ items: [], page: 1, more: false }) }[command];
        native.answers[command] = () => {
            throw "offline";
        };
        await (command === "library_pexlo" ? store.readShelf() : store.readActivity());
        const problem = () => store.library.shelfProblem ?? store.activity.problem;
        const round = pictureRound.value;
        native.emit("friends:changed");
        await settle();
        expect(problem()).not.toBeNull();
        expect(pictureRound.value, "missing pictures flicker").toBe(round);
        native.answers[command] = answer;
        native.emit("friends:changed");
        await settle();
        expect(problem()).toBeNull();
        expect(native.calls).toContainEqual(["shop_rows"]);
    });

    it("shows once what has moved on to the next page meanwhile", async () => {
        const pages = [[], ["c", "b"], ["b", "a"]].map((ids) => ids.map((id) => ({ id })));
        for (const command of ["activity_feed", "notifications_list"] as const)
            native.answers[command] = ({ page }: { page: number }) => ({ items: pages[page], page, more: true });
        for (const next of [false, true]) await Promise.all([store.readActivity("all", next), store.readNotifications(next)]);
        for (const { items } of [store.activity, store.bell]) expect(items.map(({ id }) => id)).toEqual(["c", "b", "a"]);
    });

    it("keeps a setting only when it was saved, and the first steps until then", async () => {
        native.answers.settings_set = () => {
            throw "said:The disk is full.";
        };
        const saving = store.changeSettings({ closeToTray: false, onboarded: false });
        expect(store.settings.value).toMatchObject({ closeToTray: false, onboarded: true });
        expect(await saving).toBe(false);
        expect(store.settings.value).toMatchObject({ closeToTray: true, onboarded: true });
        expect(store.notice.value?.text).toBe("Could not save that. The disk is full.");
    });

    it("keeps the later of two quick changes while the earlier one is answered", async () => {
        const answers: ((kept: object) => void)[] = [];
        native.answers.settings_set = () => new Promise((resolve) => answers.push(resolve));
        const before = store.settings.value!;
        const saving = [false, true].map((on) => store.changeSettings({ closeToTray: on }));
        answers[0]!({ ...before, closeToTray: false });
        await saving[0];
        expect(store.settings.value?.closeToTray).toBe(true);
        answers[1]!({ ...before, closeToTray: true });
        await saving[1];
    });

    it("takes back only what could not be saved, and leaves a later change", async () => {
        const answers: { keep: (kept: object) => void; refuse: (failure: string) => void }[] = [];
        native.answers.settings_set = () => new Promise((keep, refuse) => answers.push({ keep, refuse }));
        const before = store.settings.value!;
        const saving = [store.changeSettings({ closeToTray: false }), store.changeSettings({ ratePrompts: false })];
        answers[1]!.keep({ ...before, ratePrompts: false });
        await saving[1];
        answers[0]!.refuse("said:The disk is full.");
        await saving[0];
        expect(store.settings.value).toMatchObject({ closeToTray: before.closeToTray, ratePrompts: false });
    });

    it("explains the import from Epic Games before the first one only", async () => {
        native.calls.length = 0;
        await store.importEpic();
        expect([store.explainingEpic.value, native.calls]).toEqual([true, []]);
        await store.epicUnderstood();
        await store.importEpic();
        expect([store.explainingEpic.value, native.calls]).toEqual([false, [["epic_login"], ["epic_login"]]]);
    });
});

it("keeps the line of a game that is being downloaded while the service is away", async () => {
    const [fern, moss] = [{ app: "fern" }, { app: "moss" }];
    Object.assign(store.library, { shop: [fern, moss] });
    Object.assign(native.answers, { shop_installing: () => "fern", shop_rows: () => new Promise(() => {}) });
    void store.readShop();
    await settle();
    expect(store.library.installing).toBe("fern");
    native.answers.shop_rows = () => [moss]; // which is installed
    await store.readShop();
    expect(store.library.shop).toEqual([moss, fern]);
    native.answers.shop_installing = () => null;
    await store.readShop();
    await store.readShop();
    expect(store.library).toMatchObject({ installing: null, shop: [moss] });
});

it("hides a notice after its time, which a new one starts again", async () => {
    store.tell("Saved");
    await vi.advanceTimersByTimeAsync(2000);
    store.tellError("No.");
    await vi.advanceTimersByTimeAsync(5900);
    expect(store.notice.value?.text).toBe("No.");
    await vi.advanceTimersByTimeAsync(200);
    expect(store.notice.value).toBeNull();
});
