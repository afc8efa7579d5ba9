import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ModuleView } from "@/bridge";
import { fakeNative } from "../../../tests/native";

const MINUTE = 60_000;

// Translating the store takes long on a busy machine: once, before any test's time runs.
fakeNative({});
await import("./updates");

beforeEach(() => {
    vi.resetModules();
    vi.useFakeTimers();
});
afterEach(() => {
    vi.clearAllTimers();
    vi.useRealTimers();
    vi.unstubAllGlobals();
});

test("a script reaches its features' commands and events, and no others", async () => {
    const native = fakeNative({});
    const host = await import("./reach");
    const allowed = ["vault_list", "clips_recorder_install", "e2e_group_seal", "staff_state", "e2e_peer", "e2e_peer_trust"];
    for (const name of allowed) await host.call(name);
    const disguised = { toString: () => "vault_list" } as unknown as string;
    for (const name of ["settings_set", "e2e_reset", "vault_", "xvault_list", "vault_list\n", "e2e_peers", disguised])
        await expect(host.call(name), String(name)).rejects.toBe("rejected:400");
    expect(native.calls.flat()).toEqual(allowed);

    const heard: string[] = [];
    for (const event of ["vault:changed", "community:message.create", "app:changed", "modules:changed", "vault:"]) {
        const stop = host.on(event, () => heard.push(event));
        native.emit(event);
        stop();
    }
    expect(heard).toEqual(["vault:changed", "community:message.create"]);
});

test.each([true, false])("a module that is cut off twice in a row hangs, unless the window was closed (%s)", async (closes) => {
    fakeNative({});
    const stuck = { id: "stuck", installed: "1.0.0" } as ModuleView;
    for (let start = 0; start < 3; start++) {
        vi.resetModules();
        const { begins, hangs } = await import("./hangs");
        expect(hangs(stuck)).toBe(!closes && start === 2);
        begins(stuck);
        if (!closes) continue;
        (await import("@/bridge/window")).windowControl("close");
        begins(stuck); // the page may live a little longer
    }
});

test.each([true, false])("the encoder's download is announced where the system lacks it (%s)", async (lacks) => {
    fakeNative({ desktop_lacks: ({ what }: { what: string }) => what === "encoder" && lacks });
    const about = (await import("./about")).useAbout();
    await vi.advanceTimersByTimeAsync(0);
    const { points } = about({ id: "clips" } as ModuleView);
    expect(points.some((point) => point.includes("downloads"))).toBe(lacks);
});

test.each([
    ["hd", 60, 2_560_000],
    ["fhd", 30, 3_000_000],
    ["sd", 15, 490_000],
] as const)("a camera at %s and %i frames gets %i bits a second", async (size, fps, bitrate) => {
    fakeNative({});
    Object.assign((await import("@/prefs")).prefs.camera, { size, fps });
    expect((await import("@/prefs/camera")).cameraBitrate()).toBe(bitrate);
});

/** A window in which Notes 1.0.0 runs, while the service has 2.0.0. */
async function outdatedWindow(lastReload = 0) {
    const notes = { id: "notes", version: "2.0.0", installed: "1.0.0", update: true, compatible: true } as ModuleView;
    const native = fakeNative({
        module_installed: () => [{ ...notes }, { id: "wishlist", installed: "1.0.0" }],
        module_catalog: () => [
            { ...notes },
            { ...notes, id: "rig", compatible: false },
            { ...notes, id: "clips", installed: null },
        ],
        module_install: () => void Object.assign(notes, { installed: "2.0.0", update: false }),
    });
    const reload = vi.fn();
    const store = await import("@/store");
    const updates = await import("./updates");
    vi.stubGlobal("document", { activeElement: null });
    vi.stubGlobal("location", { reload });
    vi.stubGlobal("sessionStorage", { getItem: () => String(lastReload), setItem() {} });
    await store.readModules();
    store.loadedModules.set("notes", { Page: {}, version: "1.0.0" });
    const asked = (command: string) => native.calls.filter(([name]) => name === command).map(([, args]) => args);
    return { ...updates, store, reload, asked };
}

test("an update waits with its reload while a module keeps the window", async () => {
    const { keepModulesUpToDate, holdReloads, store, reload, asked } = await outdatedWindow();
    holdReloads(true);
    await keepModulesUpToDate();
    await vi.advanceTimersByTimeAsync(45 * MINUTE);
    expect(asked("module_install")).toEqual([{ id: "notes" }]);
    expect(asked("module_catalog")).toHaveLength(1);
    expect(reload).not.toHaveBeenCalled();
    holdReloads(false);
    await vi.advanceTimersByTimeAsync(MINUTE / 2);
    expect(reload).toHaveBeenCalledOnce();

    expect(asked("module_remove")).toContainEqual({ id: "wishlist" });
    expect(store.modules.installed.map(({ id }) => id)).toEqual(["notes"]);
});

test("a window that was just reloaded is not reloaded again", async () => {
    const { keepModulesUpToDate, reload } = await outdatedWindow(Date.now() - MINUTE / 2);
    await keepModulesUpToDate();
    await vi.advanceTimersByTimeAsync(45 * MINUTE);
    expect(reload).not.toHaveBeenCalled();
});
