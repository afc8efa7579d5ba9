import { expect, it, vi } from "vitest";
import type { AccountLibraries, LauncherScan, LibraryGame, ModuleView } from "@/bridge";

const invoke = vi.fn<(command: string, args?: object) => Promise<unknown>>();
vi.stubGlobal("pexloNative", { invoke });
vi.stubGlobal("window", globalThis); // notices go away by the window's clock
const { settingUp } = await import("@/store");
const { finish } = await import("./finish");
const { launcherRow, summaryOf } = await import("./survey");

const scan = (id: string, ids: string[] = [], more: Partial<LauncherScan> = {}): LauncherScan => ({
    id,
    name: id,
    found: ids.length > 0,
    games: ids.length,
    minutes: null,
    note: "From the scan.",
    ids,
    ...more,
});

const accounts = (source: string, games: number, externalIds: string[]): AccountLibraries => ({
    linked: [{ provider: source }],
    owned: [{ source, games, externalIds }],
    status: null,
});
const nothing: AccountLibraries = { linked: [], owned: [], status: null };
const hidden: AccountLibraries = { linked: [{ provider: "STEAM" }], owned: [], status: "PROFILE_PRIVATE" };

it.each([
    [
        scan("STEAM", ["1", "2", "9"]),
        accounts("STEAM", 12, ["1", "2", "3"]),
        "You own 12 games on Steam; 2 of them are installed on this PC.",
        null,
    ],
    [scan("STEAM", ["1"]), accounts("STEAM", 1, ["1"]), "You own 1 game on Steam; 1 of them is installed on this PC.", null],
    [
        scan("STEAM", ["1"]),
        hidden,
        "Your Steam profile keeps its game details private, so Pexlo cannot see what you own and have not installed.",
        "How to show them",
    ],
    [scan("STEAM", ["1"]), nothing, "Link Steam on pexlo.example to see the games you own and have not installed.", "Link Steam"],
    [
        scan("STEAM", ["1"]),
        "unavailable" as const,
        "Link Steam on pexlo.example to see the games you own and have not installed.",
        "Link Steam",
    ],
    [scan("STEAM", ["1"]), "loading" as const, "From the scan.", null],
    [scan("RIOT"), nothing, "From the scan.", "Link on pexlo.example"],
    [scan("RIOT"), accounts("RIOT", 3, []), "From the scan.", null],
    [scan("RIOT"), "loading" as const, "From the scan.", null],
])("tells what %o and its account know", (launcher, answer, note, action) => {
    const row = launcherRow(launcher, answer, "unread");
    expect([row.note, row.action?.label ?? null]).toEqual([note, action]);
});

it("counts the Epic games from the account once it has been read", () => {
    const epic = [true, false, false].map((installed) => ({ installed }) as LibraryGame);
    const row = launcherRow(scan("EPIC", ["a"]), nothing, epic);
    expect(row).toMatchObject({
        owned: 3,
        away: 2,
        note: "3 games on your Epic account; 1 of them installed here.",
        action: { label: "Read again" },
    });
    expect(launcherRow(scan("EPIC"), nothing, "unread").action).toMatchObject({ label: "Sign in to Epic", primary: true });
    expect(launcherRow(scan("EPIC"), nothing, "unavailable").action).toBeNull();
});

it("adds up what is here and what is elsewhere", () => {
    const rows = [
        launcherRow(scan("STEAM", ["1", "2"], { minutes: 150 }), accounts("STEAM", 5, ["1", "2", "3", "4", "5"]), "unread"),
        launcherRow(scan("GOG", ["x"]), nothing, "unread"),
        launcherRow(scan("XBOX"), nothing, "unread"),
    ];
    expect(summaryOf(rows)).toEqual({ installed: 3, launchers: 2, away: 3 });
    expect(rows.map(({ hours }) => hours)).toEqual([3, null, null]);
});

it("gets the add-ons once the choices are kept, while the window waits", async () => {
    let waited = false;
    const install = vi.fn<(module: ModuleView) => Promise<void>>(async () => void (waited = settingUp.value));
    const community = { id: "community" } as ModuleView;
    invoke.mockRejectedValueOnce("offline");
    await finish({ sharePresence: false }, [community], install);
    expect(install).not.toHaveBeenCalled();

    invoke.mockResolvedValue({});
    await finish({ sharePresence: false }, [community], install);
    expect(invoke).toHaveBeenCalledWith("settings_set", { settings: { onboarded: true, sharePresence: false } });
    expect(install).toHaveBeenCalledWith(community);
    expect([waited, settingUp.value]).toEqual([true, false]);
});
