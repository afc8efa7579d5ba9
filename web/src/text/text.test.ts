import { describe, expect, it, vi } from "vitest";
import { watchEffect } from "vue";
import { playtime, sessionAge, shortDuration, timeAgo, tinyDuration } from "./durations";
import { fileSize, halfRating, nameKey, shownPath, soughtLetters } from "./labels";
import { coverUrl, scoreColour, siteUrl } from "./pictures";
import { fnv1a, seededRandom } from "./random";

it.each([
    [null, "Not yet", "", ""],
    [0.9, "Not yet", "", ""],
    [59.4, "59 min", "59 min", "59m"],
    [59.7, "1 h", "1 h", "1h"],
    [90, "1 h 30 min", "1.5 h", "1h"],
    [119.8, "2 h", "2 h", "2h"],
    [125, "2 h 5 min", "2.1 h", "2h"],
    [630, "10 h 30 min", "11 h", "10h"],
    [6030, "100 h", "101 h", "100h"],
])("%s minutes read as %s, %s and %s", (minutes, ...texts) => {
    expect([playtime(minutes), shortDuration(minutes), tinyDuration(minutes)]).toEqual(texts);
});

it("sizes take the unit that keeps them short", () => {
    expect([1, 4_240_000, 999_400_000, 999_600_000, 45e9].map(fileSize)).toEqual(["1 KB", "4.2 MB", "999 MB", "1.0 GB", "45 GB"]);
});

describe("ages", () => {
    const now = new Date("2026-06-20T12:00:00Z").getTime();
    const [minute, hour] = [60_000, 3_600_000];

    it.each([
        [44_000, "just now"],
        [90_000, "2 min ago"],
        [23.4 * hour, "23 h ago"],
        [30 * hour, "yesterday"],
        [13 * 24 * hour, "13 days ago"],
        [-5 * minute, "just now"],
    ])("%s ms ago reads %s", (milliseconds, text) => {
        expect(timeAgo(now - milliseconds, now)).toBe(text);
    });

    it("name the year only when it is long ago", () => {
        expect(timeAgo(now - 20 * 24 * hour, now)).not.toContain("2026");
        expect(timeAgo(now - 400 * 24 * hour, now)).toContain("2025");
        expect(timeAgo(null, now)).toBe("Never");
        expect(sessionAge(now - 20_000, now)).toBe("just started");
        expect(sessionAge(now - 61 * minute, now)).toBe("1 h 1 min");
    });
});

it("an age that is looked at grows", async () => {
    vi.useFakeTimers();
    vi.resetModules();
    const { timeAgo } = await import("./durations");
    const start = Date.now();
    let text = "";
    const stop = watchEffect(() => (text = timeAgo(start)), { flush: "sync" });
    vi.advanceTimersByTime(10 * 60_000);
    expect(text).toBe("10 min ago");
    stop();
    vi.useRealTimers();
});

it("finds a name however it is written", () => {
    expect(nameKey("Star-Fall II: Ábel's Édition")).toBe(nameKey("starfall ii ábels édition"));
    expect(nameKey("™ -- !")).toBe("");
    for (const mark of ["\ufe0e", "\ufe0f"]) expect(nameKey(`Quest™${mark}`)).toBe("quest");
    expect(nameKey("राजा")).not.toBe(nameKey("राजी"));
    expect(soughtLetters("Star-Fall: شَمْس")).toBe(soughtLetters("starfall شمس"));
});

it("shows this PC's own paths as its file manager does", () => {
    const paths = ["Z:\\home\\mira\\Games", "C:\\Games", "", "/games"];
    expect(paths.map(shownPath)).toEqual(["/home/mira/Games", "C:\\Games", "", "/games"]);
});

it("shows ratings in stars", () => {
    expect([halfRating(9), halfRating(0), halfRating(null)]).toEqual(["4.5", "-", "-"]);
});

it.each([
    [" //cdn.example/a.png", "https://cdn.example/a.png"],
    ["/media/a.png", "https://pexlo.example/media/a.png"],
    ["data:image/png;base64,AA", "data:image/png;base64,AA"],
    ["  ", null],
])("the picture path %s is at %s", (path, address) => {
    expect(siteUrl(path)).toBe(address);
});

it("takes Steam's picture only for a Steam game without one on the service", () => {
    const game = { source: "STEAM", externalId: "620", artUrl: "/art.png", pexlo: null } as const;
    expect(coverUrl(game)).toMatch(/\/steam\/apps\/620\/library_600x900\.jpg$/);
    expect(coverUrl({ ...game, externalId: "../x" })).toBe("https://pexlo.example/art.png");
    expect(coverUrl({ ...game, source: "GOG" })).toBe("https://pexlo.example/art.png");
});

it.each([
    [7.5, "hsl(60 43% 54%)"],
    [3, "hsl(4 43% 57%)"],
    [10, "hsl(142 47% 50%)"],
    [null, "var(--color-carbon-600)"],
])("the score %s has the colour %s", (score, colour) => {
    expect(scoreColour(score)).toBe(colour);
});

it("draws the same art for the same name", () => {
    expect([fnv1a(""), fnv1a("a"), fnv1a("foobar")]).toEqual([0x811c9dc5, 0xe40c292c, 0xbf9cf968]);
    const draw = seededRandom(1);
    expect(draw()).toBeCloseTo(0.6270739405881613, 12);
    expect(draw()).toBeCloseTo(0.002735721180215478, 12);
});
