import { expect, test, vi } from "vitest";
import { voiceSettings } from "./settings";
import { applySink, onTuning } from "./tuning";

test("looking for the chosen speakers does not begin the tuning anew", async () => {
    const turn = () => new Promise(setImmediate);
    const headset = { kind: "audiooutput", deviceId: "headset", label: "Headset" };
    const enumerateDevices = vi.fn(() => turn().then(() => [headset]));
    vi.stubGlobal("navigator", { mediaDevices: { enumerateDevices, addEventListener: () => {} } });
    const element = { sinkId: "", setSinkId: async (id: string) => void (element.sinkId = id) };
    voiceSettings.outputDevice = "Headset";
    const stop = onTuning(() => void applySink(element as unknown as HTMLMediaElement));
    for (let turns = 0; turns < 100; turns++) await turn();
    stop();
    expect(element.sinkId).toBe("headset");
    expect(enumerateDevices).toHaveBeenCalledTimes(2); // at first, and because they were found
});
