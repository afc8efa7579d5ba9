import { expect, test } from "vitest";
import type { LinkHostStatus, ShareSource } from "@/bridge";
import { stateLine, tilesOf } from "./wording";

test("the state line says the most pressing thing", () => {
    const on = { enabled: true, encoderInstalled: true, running: true, source: { kind: "window", app: "game", title: "" } };
    const viewer = { name: "Den" };
    const cases: [object, number, string][] = [
        [{ error: "Taken.", enabled: false }, 0, "Taken."],
        [{ enabled: false, encoderInstalled: false }, 0, "Off - your TV cannot find this PC"],
        [{ viewer, streaming: true }, 0, "Showing game on Den"],
        [{ viewer }, 0, "Den is connecting..."],
        [{}, 29, "Asking Den to show this PC..."],
        [{}, 30, "On - show this PC on a device below, or open Pexlo Link on your TV"],
    ];
    for (const [status, now, line] of cases)
        expect(stateLine({ ...on, ...status } as LinkHostStatus, { kind: "tv", name: "Den", until: 30 }, now)).toBe(line);
});

test("of a program's windows only the shown one is marked", () => {
    const sources = [
        { kind: "screen", primary: true },
        { kind: "screen" },
        { kind: "window", app: "Game", title: "Launcher" },
        { kind: "window", app: "Game", title: "Match" },
    ] as unknown as ShareSource[];
    const tiles = tilesOf(sources, { kind: "window", app: "game", title: "Match" });
    expect(tiles.map(({ name, selected }) => (selected ? `[${name}]` : name))).toEqual([
        "Screen 1 (main)",
        "Screen 2",
        "Launcher",
        "[Match]",
    ]);
});
