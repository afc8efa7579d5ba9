import { expect, test } from "vitest";
import type { LinkHostStatus, ShareSource } from "@/bridge";
import { controllerLine, stateLine, switchLine, tilesOf, type Asked } from "./wording";

test("the state line says the most pressing thing", () => {
    const on = { enabled: true, encoderInstalled: true, running: true, source: { kind: "window", app: "game", title: "" } };
    const viewer = { name: "Den" };
    const asked: Asked = { kind: "tv", name: "Den" };
    const cases: [object, Asked | null, string][] = [
        [{ error: "Taken.", enabled: false }, asked, "Taken."],
        [{ enabled: false, encoderInstalled: false }, asked, "Off - your TV cannot find this PC"],
        [{ viewer, streaming: true }, asked, "Showing game on Den"],
        [{ viewer }, asked, "Den is connecting..."],
        [{}, asked, "Asking Den to show this PC..."],
        [{}, null, "On - show this PC on a device below, or open Pexlo Link on your TV"],
    ];
    for (const [status, pending, line] of cases) expect(stateLine({ ...on, ...status } as LinkHostStatus, pending)).toBe(line);
});

test("the switch tells when the next start will be another", () => {
    const line = (enabled: boolean, auto: boolean) => switchLine({ enabled, auto } as LinkHostStatus);
    expect(line(true, false)).toMatch(/^On for now.* it is off/);
    expect(line(false, true)).toMatch(/^Off for now.* it is on/);
    expect(line(true, true)).toMatch(/whenever Pexlo starts/);
    expect(line(false, false)).toBe(line(true, true));
});

test("playing is offered only where games see the controller", () => {
    const line = (virtualController: boolean) => controllerLine({ pointerNow: true, virtualController } as LinkHostStatus);
    expect(line(true)).toContain("to play instead");
    expect(line(false)).not.toContain("play");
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
