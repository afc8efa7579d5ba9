import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope } from "vue";
import type { LinkFlow } from "@/bridge";

const calls: string[] = [];
const listeners = new Set<(flow: LinkFlow) => void>();
let state: LinkFlow;

vi.stubGlobal("pexloNative", {
    async invoke(command: string) {
        calls.push(command);
        return command === "link_state" ? state : null;
    },
    listen(_event: string, handler: (flow: LinkFlow) => void) {
        listeners.add(handler);
        return () => listeners.delete(handler);
    },
});
const { useLinkFlow } = await import("./useLinkFlow");

function flowAt(stage: string, seconds = 600, kind = "unlock"): LinkFlow {
    const expiresAt = new Date(Date.now() + seconds * 1000).toISOString();
    return { kind, stage, expiresAt, qr: null, device: null, problem: null, code: null };
}

function change(flow: LinkFlow) {
    state = flow;
    listeners.forEach((listener) => listener(flow));
}

function shown(start = async () => flowAt("showing")) {
    const scope = effectScope();
    return { ...scope.run(() => useLinkFlow(start))!, leave: () => scope.stop() };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
    vi.useRealTimers();
    calls.length = 0;
    listeners.clear();
});

it("counts down, begins anew with a later expiry, and ignores flows of the other kind", async () => {
    const { open, lit, clock, stage } = shown();
    await open();
    await vi.advanceTimersByTimeAsync(300_000);
    expect([clock.value, lit.value]).toEqual(["5:00", 10]);
    change(flowAt("showing", 90));
    expect([clock.value, lit.value]).toEqual(["1:30", 20]);
    change(flowAt("confirm", 90, "phone"));
    expect(stage.value).toBe("showing");
});

it("does not lose a step that overtakes the answer", async () => {
    const { open, stage } = shown(async () => (change(flowAt("confirm")), flowAt("showing")));
    await open();
    expect(stage.value).toBe("confirm");
});

it.each([
    ["showing", ["link_cancel"]],
    ["done", []],
])("leaving a flow that is %s calls %j", async (stage, expected) => {
    const { open, leave } = shown();
    await open();
    change(flowAt(stage));
    leave();
    expect(calls).toEqual(expected);
});

it("cancels a flow that opens after its view has gone, but never the next view's", async () => {
    const gone = shown();
    const opening = gone.open();
    gone.leave();
    await opening;
    expect(calls.splice(0)).toEqual(["link_cancel"]);

    const [first, second] = [shown(), shown()];
    await first.open();
    await second.open();
    first.leave();
    expect(calls).toEqual([]);
});
