import { expect, it } from "vitest";
import { effectScope, nextTick } from "vue";
import type { KeyBinding, RecorderState } from "@/bridge";
import { fakeNative } from "../../../tests/native";

const native = fakeNative({
    keybinds_set: ({ bindings }: { bindings: KeyBinding[] }) => bindings.map((binding) => ({ ...binding, error: null })),
});
const { keysRest, startGlobalKeys } = await import("./globalKeys");
const { keys, readClipKeys } = await import("./pages/keys");

it("leaves no keys at rest when the window loses its account while a field waits", async () => {
    const frame = effectScope();
    frame.run(startGlobalKeys);
    keysRest.value = true;
    await nextTick();
    frame.stop();
    const sent = native.calls.filter(([command]) => command === "keybinds_set");
    expect(sent.map(([, args]) => (args as { resting: boolean }).resting)).toEqual([false, true, false]);
});

it("says which of the window's shortcuts the recorder's keys take away", async () => {
    const problems = () => keys[1]!.settings.flatMap((row) => row.problem?.() ?? []);
    const recorder = {
        settings: { enabled: true, clipKey: "Ctrl+K", shotKey: "Ctrl+." },
        clipKeyError: null,
        shotKeyError: "Taken.",
    };
    native.answers.clips_recorder_state = () => recorder as RecorderState;
    await readClipKeys();
    expect(problems()).toEqual(['That key already does "Save a clip".']);

    recorder.settings.clipKey = "Alt+F8";
    await readClipKeys();
    expect(problems()).toEqual([]);
    keys[1]!.settings.find(({ label }) => label === "Go to clips")!.value!.value = "Alt+F8";
    expect(problems()).toEqual(['That key already does "Save a clip".']);

    recorder.settings.enabled = false;
    await readClipKeys();
    expect(problems()).toEqual([]);
});
