import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope } from "vue";

const calls: string[] = [];
let answer: () => Promise<unknown>;
let tellExpired = () => {};

vi.stubGlobal("pexloNative", {
    invoke(command: string) {
        calls.push(command);
        return command === "pairing_open" ? answer() : Promise.resolve(null);
    },
    listen(_event: string, handler: () => void) {
        tellExpired = handler;
        return () => {};
    },
});
const { usePairing } = await import("./usePairing");

const codeFor = (seconds: number) => async () => ({
    code: "ABCD2345",
    qr: null,
    expiresAt: new Date(Date.now() + seconds * 1000).toISOString(),
});

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
    vi.useRealTimers();
    calls.length = 0;
});

it("counts a code down, and offers a new one when it has expired", async () => {
    answer = codeFor(90);
    const scope = effectScope();
    const { state, countdown, open } = scope.run(usePairing)!;
    await vi.advanceTimersByTimeAsync(0);
    expect([state.value, countdown.clock.value, countdown.lit.value]).toEqual(["waiting", "1:30", 20]);

    await vi.advanceTimersByTimeAsync(45_000);
    expect([countdown.clock.value, countdown.lit.value]).toEqual(["0:45", 10]);

    await vi.advanceTimersByTimeAsync(45_000);
    expect([state.value, countdown.lit.value]).toEqual(["expired", 0]);

    await open();
    expect([state.value, countdown.clock.value]).toEqual(["waiting", "1:30"]);

    tellExpired(); // the service knows it no longer
    expect(state.value).toBe("expired");
    scope.stop();
    expect(calls).toEqual(["pairing_open", "pairing_open", "pairing_cancel"]);
});

it("says when no code can be had, and forgets the old one", async () => {
    answer = () => Promise.reject("offline");
    const scope = effectScope();
    const { state, pairing } = scope.run(usePairing)!;
    await vi.advanceTimersByTimeAsync(0);
    expect([state.value, pairing.value]).toEqual(["failed", null]);
    scope.stop();
});

it("cancels a code that arrives after the view has gone", async () => {
    answer = async () => {
        await new Promise((resolve) => setTimeout(resolve, 1000));
        return codeFor(600)();
    };
    const scope = effectScope();
    scope.run(usePairing);
    scope.stop();
    await vi.advanceTimersByTimeAsync(2000);
    expect(calls).toEqual(["pairing_open", "pairing_cancel", "pairing_cancel"]);
});
