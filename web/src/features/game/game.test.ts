import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope, ref } from "vue";
import type { GameDetail, LibraryGame } from "@/bridge";
import { fakeNative } from "../../../tests/native";

const native = fakeNative({});
const { notice, program } = await import("@/store");
const { useRunning } = await import("./useRunning");
const { playedRows, readHours } = await import("./hours");
const { byline, factRows } = await import("./facts");

const playing = (key: string | null) => (program.app = { playing: key && { key } } as never);

beforeEach(() => {
    vi.useFakeTimers();
    playing(null);
    notice.value = null;
    native.calls.length = 0;
});
afterEach(() => void vi.useRealTimers());

const run = () => effectScope().run(() => useRunning(ref({ key: "STEAM:1", title: "The Hill" })))!;

it("says that a game did not start only when it really did not", async () => {
    const game = run();
    void game.start();
    await vi.advanceTimersByTimeAsync(30_000);
    expect(game.running.value).toBe("starting");
    playing("STEAM:1");
    await vi.advanceTimersByTimeAsync(30_000);
    expect([game.running.value, notice.value]).toEqual(["playing", null]);

    playing(null);
    await vi.advanceTimersByTimeAsync(0);
    void game.start();
    await vi.advanceTimersByTimeAsync(40_000);
    expect(game.running.value).toBe("idle");
    expect(notice.value?.text).toBe("The Hill has not started. If nothing happens, start it from its launcher.");
});

it("asks a game to close, and ends it only when it does not", async () => {
    playing("STEAM:1");
    const game = run();
    game.ask();
    expect(game.running.value).toBe("asking");
    void game.close(false);
    await vi.advanceTimersByTimeAsync(8900);
    expect(game.running.value).toBe("closing");
    await vi.advanceTimersByTimeAsync(200);
    expect(game.running.value).toBe("stuck");
    await vi.advanceTimersByTimeAsync(60_000); // it asked the player, who went on playing
    expect(game.running.value).toBe("playing");
    void game.close(true);
    playing(null);
    await vi.advanceTimersByTimeAsync(0);
    expect(game.running.value).toBe("idle");
    expect(native.calls).toEqual([
        ["stop_game", { key: "STEAM:1", force: false }],
        ["stop_game", { key: "STEAM:1", force: true }],
    ]);
});

it.each([
    ["2,5", 2.5],
    ["", 0],
    [" 120 ", 120],
    ["1,234", 1234],
    ["1\u202f234", 1234],
    ["0.125", 0.125],
    ["-1", null],
    ["20000", null],
    ["100,000", null],
    ["many", null],
])("reads the hours %j as %s", (text, hours) => {
    expect(readHours(text)).toBe(hours);
});

it("counts Steam's hours for a Steam game, and the earlier ones for the others", () => {
    const detail = { minutesHere: 60, minutesOnPexlo: 90, card: {} } as GameDetail;
    const rows = (game: Partial<LibraryGame>, more = {}) =>
        playedRows(game as LibraryGame, { ...detail, ...more }).map(({ label, text }) => `${label} ${text}`);
    expect(rows({ steamMinutes: 300, earlierMinutes: 5 })).toEqual([
        "On Steam 5 h",
        "All devices 1 h 30 min",
        "Counted by Pexlo 1 h",
    ]);
    expect(rows({ steamMinutes: null, earlierMinutes: 30 }, { card: null })).toEqual([
        "Played 1 h 30 min",
        "Counted by Pexlo 1 h",
    ]);
});

it("tells the known facts in their order", () => {
    const facts = {
        releaseDate: "2024-03-01",
        developers: ["One", "Two", "Three"],
        publishers: ["One"],
        platforms: [],
        reviewCount: 1200,
        franchise: null,
        ageRating: "12+",
    } as unknown as GameDetail["facts"];
    const card = { releaseYear: 2024 } as GameDetail["card"];
    expect(factRows({ card, facts }).map(({ label, text }) => `${label}: ${text}`)).toEqual([
        "Released: 1 March 2024",
        "Developers: One, Two, Three",
        "Publisher: One",
        "Age rating: 12+",
        `Reviews: ${(1200).toLocaleString()}`,
    ]);
    expect(byline({ card, facts })).toBe("2024 · One, Two");
    expect(factRows({ card, facts: null })).toEqual([{ label: "Released", text: "2024" }]);
});
