import { expect, it } from "vitest";
import { effectScope, nextTick } from "vue";
import type { KeyBinding } from "@/bridge";
import { fakeNative } from "../../../tests/native";

const native = fakeNative({
    keybinds_set: ({ bindings }: { bindings: KeyBinding[] }) => bindings.map((binding) => ({ ...binding, error: null })),
});
const { keysRest, startGlobalKeys } = await import("./globalKeys");

it("leaves no keys at rest when the window loses its account while a field waits", async () => {
    const frame = effectScope();
    frame.run(startGlobalKeys);
    keysRest.value = true;
    await nextTick();
    frame.stop();
    const sent = native.calls.filter(([command]) => command === "keybinds_set");
    expect(sent.map(([, args]) => (args as { resting: boolean }).resting)).toEqual([false, true, false]);
});
