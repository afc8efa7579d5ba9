import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";
import { DEFAULT_OVERLAY } from "./settings";

const open = useBrowser();

it("moves nothing over a game once motion is switched off", async () => {
    const page = await open("?window=overlay-voice", [236, 474]);
    const prefer = (reduceMotion: string) =>
        page.evaluate((reduceMotion) => {
            const key = "pexlo.prefs";
            localStorage.setItem(key, JSON.stringify({ accessibility: { speaking: "bars", reduceMotion } }));
            dispatchEvent(new StorageEvent("storage", { key }));
        }, reduceMotion);
    const moving = () => page.evaluate(() => document.getAnimations().filter(({ playState }) => playState === "running").length);

    await page.getByText("Squad - general").waitFor();
    await prefer("off");
    await expect.poll(moving).toBe(3);
    await prefer("on");
    await expect.poll(moving).toBe(0);
});

it("keeps who is speaking at the chosen height while nobody else is drawn", async () => {
    const page = await open("?window=overlay-voice", [236, 474]);
    const person = page.locator(".person");
    const heights = [];
    for (const chosen of [
        { place: "top" },
        { place: "middle" },
        { place: "bottom" },
        { place: "top", voiceAt: [0, 0.5] },
        { place: "middle", voiceAt: [0, 1] },
    ]) {
        const settings = { ...DEFAULT_OVERLAY, ...chosen, onlySpeaking: true };
        await page.evaluate((settings) => Reflect.get(globalThis, "pexloEmit")("overlay:settings", settings), settings);
        await page.locator(`.place-${chosen.place}`).waitFor();
        await page.waitForFunction(() => document.querySelectorAll(".person").length === 1);
        const { y, height } = (await person.boundingBox())!;
        heights.push(Math.floor((y + height / 2) / 158)); // in thirds
    }
    expect(heights).toEqual([0, 1, 2, 1, 2]);
});
