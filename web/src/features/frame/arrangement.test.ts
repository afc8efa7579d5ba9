import { expect, it } from "vitest";
import {
    changeFolder,
    moveTo,
    putTogether,
    sanitiseFolders,
    setHidden,
    slotsOf,
    takeOut,
    undoFolder,
    type Arrangement,
} from "./arrangement";
import type { SidebarPlace } from "./places";

const places = ["library", "friends", "clips", "vault", "notes"].map((key) => ({ key }) as SidebarPlace);
const fresh: Arrangement = { order: [], hidden: [], folders: [] };

const keysOf = (arrangement: Arrangement) => slotsOf(places, arrangement).map(({ key }) => key);
const drop = (arrangement: Arrangement, lifted: string, target: string) =>
    putTogether(arrangement, keysOf(arrangement), lifted, target, () => "abc123");

it("moves a place up and down and keeps the order of the others", () => {
    const up = moveTo(fresh, keysOf(fresh), "vault", "library");
    expect(keysOf(up)).toEqual(["vault", "library", "friends", "clips", "notes"]);
    expect(keysOf(moveTo(up, keysOf(up), "vault", "clips"))).toEqual(["library", "friends", "clips", "vault", "notes"]);
});

it("makes, fills and undoes a folder", () => {
    const made = drop(fresh, "clips", "vault");
    expect(made.folders).toEqual([{ id: "abc123", name: "Folder", color: "#2bff6e", keys: ["vault", "clips"] }]);
    expect(keysOf(made)).toEqual(["library", "friends", "folder:abc123", "notes"]);

    const filled = drop(made, "library", "folder:abc123");
    expect(slotsOf(places, filled)[1]!.members.map(({ key }) => key)).toEqual(["vault", "clips", "library"]);

    const out = takeOut(filled, keysOf(filled), "abc123", "vault");
    expect(keysOf(out)).toEqual(["friends", "folder:abc123", "vault", "notes"]);
    const undone = takeOut(out, keysOf(out), "abc123", "clips");
    expect(undone.folders).toEqual([]);
    expect(keysOf(undone)).toEqual(["friends", "clips", "library", "vault", "notes"]);
    expect(keysOf(undoFolder(filled, keysOf(filled), "abc123"))).toEqual(["friends", "vault", "clips", "library", "notes"]);
});

it("refuses folders in folders, a thirteenth folder and a place in two", () => {
    const made = drop(fresh, "clips", "vault");
    expect(drop(made, "folder:abc123", "library")).toBe(made);
    expect(drop(made, "clips", "library")).toBe(made);
    expect(drop(made, "library", "clips")).toBe(made);
    const full = {
        ...fresh,
        folders: Array.from({ length: 12 }, (_, i) => ({ id: `f${i}xx`, name: "", color: "", keys: [`${i}a`, `${i}b`] })),
    };
    expect(drop(full, "clips", "vault")).toBe(full);
});

it("hides places and renames folders", () => {
    const made = changeFolder(drop(fresh, "clips", "vault"), "abc123", "  Evenings  ", "#38BDF8");
    expect(made.folders[0]).toMatchObject({ name: "Evenings", color: "#38bdf8" });
    expect(changeFolder(made, "abc123", "  ", "blue").folders[0]).toMatchObject({ name: "Evenings", color: "#38bdf8" });
    expect(keysOf(setHidden(fresh, "friends", true))).toEqual(["library", "clips", "vault", "notes"]);
});

it("reads stored folders soundly", () => {
    expect(
        sanitiseFolders([
            { id: "one", name: "x".repeat(30), color: "#ABCDEF", keys: ["a", "a", "b", "folder:zzz"] },
            { id: "one", keys: ["c", "d"] },
            { id: "two", keys: ["a", "c"] },
            { id: "NO", keys: ["e", "f"] },
            { id: "six", name: " ", color: 3, keys: ["e", "f"] },
            null,
        ]),
    ).toEqual([
        { id: "one", name: "x".repeat(24), color: "#abcdef", keys: ["a", "b"] },
        { id: "six", name: "Folder", color: "#2bff6e", keys: ["e", "f"] },
    ]);
});
