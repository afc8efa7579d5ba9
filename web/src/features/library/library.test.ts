import { expect, it, vi } from "vitest";
import type { GameCard, LibraryGame, OfferRow, WishlistGame } from "@/bridge";
import { mergeLibrary } from "./entries";
import { filterEntries, readChoices, sortEntries } from "./filter";
import { priceText, sortWishlist, steamSummary } from "./wishlist";

const card = (slug: string, more: Partial<GameCard> = {}): GameCard => ({
    slug,
    title: slug,
    coverUrl: null,
    releaseYear: null,
    index: null,
    yourRating: null,
    status: null,
    demo: false,
    minutes: null,
    ...more,
});

const game = (key: string, more: Partial<LibraryGame> = {}): LibraryGame => ({
    key,
    source: key.split(":")[0] as LibraryGame["source"],
    externalId: key.split(":")[1]!,
    name: key.split(":")[1]!,
    installed: true,
    minutes: 0,
    lastPlayedAt: null,
    pexlo: null,
    lookedUp: true,
    foundOutside: false,
    steamMinutes: null,
    artUrl: null,
    earlierMinutes: 0,
    ...more,
});

const offer = (app: string, slug: string): OfferRow => ({
    app,
    slug,
    title: `Shop ${slug}`,
    coverUrl: null,
    version: "2",
    size: 1,
    pricing: "FREE",
    owned: true,
    installed: null,
});

it("counts Steam's hours once and adds the earlier hours of the others", () => {
    const [steam, gog] = mergeLibrary(
        [game("STEAM:1", { steamMinutes: 300, minutes: 120 }), game("GOG:2", { minutes: 120, earlierMinutes: 60 })],
        [],
        [],
    );
    expect([steam!.minutes, gog!.minutes]).toEqual([300, 180]);
});

it("shows a game owned in two stores once, with what both know", () => {
    const shelved = card("hill", { title: "The Hill", yourRating: 8, minutes: 500 });
    const merged = mergeLibrary(
        [
            game("STEAM:10", { pexlo: card("hill"), installed: false, steamMinutes: 100, lastPlayedAt: "2026-01-05T00:00:00Z" }),
            game("GOG:11", { pexlo: card("hill"), minutes: 50, lastPlayedAt: "2026-02-01T00:00:00Z" }),
        ],
        [shelved],
        [],
    );
    expect(merged).toHaveLength(1);
    expect(merged[0]).toMatchObject({
        key: "STEAM:10",
        game: { key: "GOG:11" },
        title: "The Hill",
        card: shelved,
        minutes: 500,
        lastPlayedAt: "2026-02-01T00:00:00Z",
        installed: true,
        source: "GOG",
        sources: ["STEAM", "GOG"],
    });
});

it("finds games of the same name, on the shelf and on this PC", () => {
    const merged = mergeLibrary(
        [
            game("EPIC:a", { name: "Lost-Road 2" }),
            game("MANUAL:b", { name: "Lost Road 2", minutes: 5 }),
            game("MANUAL:c", { name: "Old Mill" }),
        ],
        [card("old-mill", { title: "OLD MILL" }), card("other", { minutes: 30 })],
        [],
    );
    expect(merged.map(({ key, title, sources }) => [key, title, sources])).toEqual([
        ["EPIC:a", "Lost-Road 2", ["EPIC", "MANUAL"]],
        ["MANUAL:c", "OLD MILL", ["MANUAL"]],
        ["pexlo:other", "other", []],
    ]);
    expect(merged[2]).toMatchObject({ game: null, minutes: 30, installed: false, source: null });
});

it("never merges games whose names have no letters", () => {
    expect(mergeLibrary([game("MANUAL:1", { name: "???" }), game("MANUAL:2", { name: "!!!" })], [], [])).toHaveLength(2);
});

it("knows the shop's games, installed or only owned", () => {
    const merged = mergeLibrary([game("MANUAL:pexlo-store-app1")], [], [offer("app1", "one"), offer("app2", "two")]);
    expect(merged.map(({ key, title, source }) => [key, title, source])).toEqual([
        ["MANUAL:pexlo-store-app1", "Shop one", "PEXLO"],
        ["pexlo:two", "Shop two", "PEXLO"],
    ]);
});

it("gives Steam's test game its own name", () => {
    expect(mergeLibrary([game("STEAM:480", { pexlo: card("some-demo") })], [], [])[0]!.title).toBe("Spacewar");
});

it("filters and sorts", () => {
    const all = mergeLibrary(
        [
            game("STEAM:a", {
                name: "Beta 10",
                minutes: 60,
                lastPlayedAt: "2026-01-01T00:00:00Z",
                pexlo: card("a", { title: "Beta 10" }),
            }),
            game("GOG:b", { name: "beta 9", minutes: 90, pexlo: card("b", { title: "beta 9", yourRating: 6 }) }),
            game("EPIC:c", { name: "Alpha", minutes: 0, lastPlayedAt: "2026-03-01T00:00:00Z" }),
        ],
        [],
        [],
    );
    const neverPlayed = ["Delta 10", "delta 9", "Cygnus"].map((name) => game(`GOG:${name}`, { name }));
    expect(sortEntries(mergeLibrary(neverPlayed, [], []), "recent").map(({ title }) => title)).toEqual([
        "Cygnus",
        "delta 9",
        "Delta 10",
    ]);
    const titles = (change: object) =>
        filterEntries(all, { ...readChoices(null), query: "", ...change }).map(({ title }) => title);
    expect(titles({ query: " BETA " })).toEqual(["Beta 10", "beta 9"]);
    expect(
        filterEntries(mergeLibrary([game("STEAM:d", { name: "Zoë’s Hill™" })], [], []), { ...readChoices(null), query: "zoe's" }),
    ).toHaveLength(1);
    expect(titles({ show: "unrated" })).toEqual(["Beta 10"]);
    expect(titles({ show: "missing" })).toEqual(["Alpha"]);
    expect(titles({ platform: "GOG", show: "played" })).toEqual(["beta 9"]);

    const sorted = (order: "recent" | "most" | "name") => sortEntries(all, order).map(({ title }) => title);
    expect(sorted("recent")).toEqual(["Alpha", "Beta 10", "beta 9"]);
    expect(sorted("most")).toEqual(["beta 9", "Beta 10", "Alpha"]);
    expect(sorted("name")).toEqual(["Alpha", "beta 9", "Beta 10"]);
});

it("reads a stored filter soundly", () => {
    expect(readChoices({ order: "name", platform: "ITCH", show: "played", query: "x" })).toEqual({
        order: "name",
        platform: "ALL",
        show: "played",
    });
});

it.each([
    [{ released: false, releaseDate: null }, "Not out yet"],
    [{ released: false, releaseDate: "2027-03-18" }, expect.stringMatching(/^Out .*18.*2027/)],
    [{ priceCents: null }, "No price yet"],
    [{ priceCents: 0 }, "Free to play"],
    [{ priceCents: 2000 }, expect.stringMatching(/^\D*20\D*$/)],
    [{ priceCents: 1799, discount: 40 }, expect.stringMatching(/17.99.* · −40 %$/)],
])("says what a wanted game costs: %j", (game, text) => {
    vi.stubEnv("TZ", "America/New_York"); // where it is still the day before
    const wanted = { released: true, releaseDate: "2024-01-01", priceCents: 999, currency: "EUR", discount: 0, ...game };
    expect(priceText(wanted as WishlistGame)).toEqual(text);
});

it("shows the best offers of the wishlist first", () => {
    const items = [
        { slug: "late", discount: 0, addedAt: "2026-05-01" },
        { slug: "small", discount: 10, addedAt: "2026-01-01" },
        { slug: "early", discount: 0, addedAt: "2026-04-01" },
        { slug: "large", discount: 60, addedAt: "2026-01-01" },
    ] as WishlistGame[];
    expect(sortWishlist(items).map(({ slug }) => slug)).toEqual(["large", "small", "late", "early"]);
    expect(steamSummary(12, 3, 7, 0)).toBe("From your Steam wishlist: 3 added, 7 already here.");
});
