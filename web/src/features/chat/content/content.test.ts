import { expect, it } from "vitest";
import { fakeNative } from "../../../../tests/native";

fakeNative({});
const { channelIn, invitationIn, isJumbo, previewUrl, segmentsOf } = await import("./parse");
const { suggestionsFor } = await import("../compose/choices");
const { ALL_EMOJI, searchEmoji } = await import("../compose/emoji");
const { noteUsed, toggleFavorite, tokensOf } = await import("../compose/usedTokens");

it.each([
    ["see (https://a.example/x_(1)).", "see (|link https://a.example/x_(1)|)."],
    [
        "https://a.example/x_(a_(b)) 「https://a.example/x」を",
        "link https://a.example/x_(a_(b))| 「|link https://a.example/x|」を",
    ],
    ["[https://a.example/x[1]](https://a.example/x)", "[|link https://a.example/x[1]|](|link https://a.example/x|)"],
    ["„https://a.example/x“ https://a.example/y…", "„|link https://a.example/x|“ |link https://a.example/y|…"],
    ["看https://a.example/x，好", "看|link https://a.example/x|，好"],
    ["（https://a.example/你好，世界）。", "（|link https://a.example/你好，世界|）。"],
    ["https://a.example/x۔ https://a.example/y॥", "link https://a.example/x|۔ |link https://a.example/y|॥"],
    ['HTTP://A.example"><b>', 'link HTTP://A.example|"><b>'],
    ["javascript:alert(1) https://", "javascript:alert(1) https://"],
    [":NotAnEmote:Kappa: :constructor:", ":NotAnEmote|picture :Kappa:| :constructor:"],
    [":cat~0123abcd::cat~0123abc:", "picture :cat~0123abcd:|:cat~0123abc:"],
])("splits %s", (text, parts) => {
    const told = segmentsOf(text).map(({ kind, text }) => (kind === "text" ? text : `${kind} ${text}`));
    expect(told.join("|")).toBe(parts);
});

it.each([
    [":Kappa: :Kappa:", true],
    ["👍🏽 ❤️", true],
    [":Kappa: hello", false],
    ["😀".repeat(7), false],
    ["100 🔥", false],
    ["👨‍🦰".repeat(40) + " hi", false],
    [" ", false],
])("draws %s large: %s", (text, jumbo) => expect(isJumbo(segmentsOf(text))).toBe(jumbo));

it("tells invitations, channels and pages apart", () => {
    const id = "0A1b2c3d-0000-4000-8000-000000000000";
    expect(invitationIn(" https://www.pexlo.example/server/night-shift ")).toEqual({ code: "night-shift", alone: true });
    expect(invitationIn("join https://pexlo.example/server/abc!")).toEqual({ code: "abc", alone: false });
    for (const other of [
        "https://pexlo.example.evil/server/abc",
        "https://pexloxexample/server/abc",
        "https://pexlo.example/server/ab",
    ])
        expect([invitationIn(other), previewUrl(`${other}).`)]).toEqual([null, other]);
    expect(channelIn(`pexlo://channel/${id}/${id}`)).toMatchObject({ server: id.toLowerCase(), alone: true });
    expect(previewUrl("https://media2.giphy.com/media/abc123/giphy.gif")).toBeNull();
    expect(previewUrl("https://a.example https://pexlo.example/server/abc")).toBeNull();
});

it("suggests names that begin so before names that contain it, the servers' first", () => {
    const items = ["mokap", "kapow"].map((name) => ({ id: name, name, code: "00000000", animated: false }));
    const names = suggestionsFor("KAP", [{ id: "s", name: "S", items }]).map(({ name }) => name);
    expect(names).toEqual(["kapow", "Kappa", "KappaPride", "mokap"]);
});

it("finds emoji by the beginnings of their words and by what players call them", () => {
    expect(ALL_EMOJI).toHaveLength(1580);
    const first = (query: string) => searchEmoji(query)[0]?.token;
    expect(["gg", "Thumbs do", "cat", "acepalm"].map(first)).toEqual(["🤝", "👎", "😹", undefined]);
    expect(searchEmoji("love").map(({ token }) => token)).toContain("❤️");
});

it("bounds the recent and the favourite tokens", () => {
    for (let i = 0; i <= 60; i++) [noteUsed, toggleFavorite].forEach((use) => use(`t${i}`));
    noteUsed("t50");
    toggleFavorite("t2");
    expect([tokensOf("recent").length, ...tokensOf("recent").slice(0, 2)]).toEqual([32, "t50", "t60"]);
    expect(tokensOf("favorites").slice(0, 2)).toEqual(["t1", "t3"]);
});
