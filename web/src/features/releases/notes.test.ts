import { expect, it } from "vitest";
import { formatDate, headline, parseItem, releaseFor } from "./notes";

it.each([
    [
        "[changed] Faster start: the library opens at once.",
        { kind: "changed", lead: "Faster start", body: "The library opens at once." },
    ],
    ["Bells: and whistles", { kind: "new", lead: "Bells", body: "And whistles" }],
    ["[removed] Gone. At last: the old shelf", { kind: "removed", lead: null, body: "Gone. At last: the old shelf" }],
    ["[new] It: works", { kind: "new", lead: null, body: "It: works" }],
    [`[new] ${"x".repeat(57)}: too long to lead`, { kind: "new", lead: null, body: `${"x".repeat(57)}: too long to lead` }],
    ["[newer] thing", { kind: "new", lead: null, body: "[newer] thing" }],
])("reads the note %s", (text, note) => {
    expect(parseItem(text)).toEqual(note);
});

it.each([
    ["2026-11-04", "4 Nov 2026"],
    ["2026-13-04", "2026-13-04"],
    ["soon", "soon"],
])("writes the date %s", (text, date) => expect(formatDate(text)).toBe(date));

it.each([
    ["[new] Faster start: the library opens at once.", "Faster start"],
    ["[new] The library opens at once. It waits for nobody.", "The library opens at once"],
    [`[new] ${"word ".repeat(20)}`, `${"word ".repeat(20).slice(0, 61).trimEnd()}...`],
])("makes a headline of %s", (text, line) => expect(headline(text)).toBe(line));

it("finds the release of a build, and none for an unknown version", () => {
    expect(releaseFor("0.36.2-nightly.4")?.date).toBe("2026-11-10");
    expect(releaseFor("9.9.9")).toBeNull();
});
