import { expect, it } from "vitest";
import { prefs } from "@/prefs";
import { PREFS } from "@/prefs/record";
import { sanitiseSounds } from "../sounds/settings";
import { resetVoice, sanitiseVoice, voiceSettings } from "../voice/settings";
import { keys } from "./pages/keys";
import { settingsOf } from "./setting";

it("keeps a setting where it belongs, and within the values that it takes", () => {
    const changes: string[] = [];
    const access = settingsOf(
        PREFS.accessibility,
        () => prefs.accessibility,
        (key) => changes.push(key),
    );
    const size = access.slider("textSize", "Text size", { unit: " %" });
    expect(size.control).toMatchObject({ min: 80, max: 160 });
    size.value.value = 400;
    expect([prefs.accessibility.textSize, size.value.value, changes]).toEqual([160, 160, ["textSize"]]);
});

it("says that a push-to-talk key does nothing while push-to-talk is off", () => {
    const row = keys[0]!.settings.find(({ label }) => label === "Push-to-talk")!;
    expect(row.problem!()).toBeNull();
    row.value!.value = "V";
    expect(row.problem!()).toContain("heard all the time");
    voiceSettings.pushToTalk = true;
    expect(row.problem!()).toBeNull();
});

it.each([
    [
        { inputVolume: 500, noise: "max", gateDb: -90 },
        { inputVolume: 300, noise: "strong", gateDb: -70 },
    ],
    ["nonsense", { inputVolume: 100, pushToTalk: false, quality: "high" }],
])("reads the stored voice settings %j soundly", (stored, expected) => {
    expect(sanitiseVoice(stored)).toMatchObject(expected);
});

it("resets the voice settings and leaves the devices", () => {
    Object.assign(voiceSettings, { inputDevice: "desk", inputVolume: 250 });
    resetVoice();
    expect(voiceSettings).toMatchObject({ inputDevice: "desk", inputVolume: 100 });
});

it.each([
    [
        { pack: "opera", volume: 250 },
        { pack: "tones", volume: 100, custom: {} },
    ],
    [
        { volume: "loud", custom: { ping: "ping.mp3", mute: "", else: "x.mp3", joined: 5 } },
        { pack: "tones", volume: 100, custom: { ping: "ping.mp3" } },
    ],
    [
        { pack: "speech", volume: 0, custom: { left: "x".repeat(200) } },
        { pack: "speech", volume: 0, custom: { left: "x".repeat(120) } },
    ],
])("reads the stored sounds %j soundly", (stored, expected) => {
    expect(sanitiseSounds(stored)).toEqual(expected);
});
