import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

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
