import { expect, it } from "vitest";
import { openBeside, useBrowser } from "../../tests/page";

const open = useBrowser();

it("shows the browser's menu in text fields only", async () => {
    const page = await open();
    await page.getByRole("heading", { name: "Downloaded" }).waitFor();
    const allowed = (selector: string) =>
        page.evaluate((selector) => {
            const event = new MouseEvent("contextmenu", { bubbles: true, cancelable: true });
            return document.querySelector(selector)!.dispatchEvent(event);
        }, selector);
    expect([await allowed("h1"), await allowed("input")]).toEqual([false, true]);
});

it("rests in the background and wakes when it is needed", async () => {
    const page = await open("?demo=loading");
    await page.clock.install({ time: 0 });
    await page.reload(); // every timer of the page belongs to that clock now
    await page.getByText("Looking through your games...").waitFor();
    await page.clock.pauseAt(600_000); // a slow machine must not age the page
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    const state = () =>
        page.evaluate(() => [
            document.documentElement.dataset.resting ?? "awake",
            ...new Set(
                document
                    .getAnimations()
                    .filter(({ effect }) => effect?.getTiming().iterations === Infinity)
                    .map(({ playState }) => playState),
            ),
        ]);
    await page.evaluate(() => dispatchEvent(new Event("blur")));
    await page.clock.runFor(3900);
    expect(await state()).toEqual(["awake", "running"]);
    await page.clock.runFor(200);
    expect(await state()).toEqual(["1", "paused"]);
    await page.evaluate(() => {
        const { target } = document.getAnimations()[0]!.effect as KeyframeEffect;
        target!.after(target!.cloneNode());
        target!.setAttribute("style", "animation: none");
    });
    await expect.poll(state).toEqual(["1", "paused"]);
    await page.mouse.move(300, 300);
    expect(await state()).toEqual(["awake", "running"]);
    expect(await page.evaluate(() => document.querySelector("[style='animation: none']")!.getAnimations())).toEqual([]);
});

it("sounds like typing, never in a password and never like a hailstorm", async () => {
    const page = await open();
    await page.evaluate(() => localStorage.setItem("pexlo.prefs", JSON.stringify({ typing: { on: true, style: "soft" } })));
    await page.addInitScript(() => {
        const counted = globalThis as unknown as { sounds: number };
        counted.sounds = 0;
        const { start } = AudioBufferSourceNode.prototype;
        AudioBufferSourceNode.prototype.start = function (...args) {
            counted.sounds++;
            start.apply(this, args);
        };
    });
    await page.reload();
    await page.getByRole("heading", { name: "Downloaded" }).waitFor();
    const sounds = (type: string, keys: number, held = {}) =>
        page.evaluate(
            ([type, keys, held]) => {
                const counted = globalThis as unknown as { sounds: number };
                const before = counted.sounds;
                const field = document.createElement("input");
                field.type = type;
                document.body.append(field);
                performance.now = () => 0; // all in one moment, however busy the machine is
                for (let i = 0; i < keys; i++)
                    field.dispatchEvent(new KeyboardEvent("keydown", { key: "a", bubbles: true, ...held }));
                return counted.sounds - before;
            },
            [type, keys, held] as const,
        );
    expect([await sounds("password", 3), await sounds("text", 3, { ctrlKey: true }), await sounds("text", 25)]).toEqual([
        0, 0, 22,
    ]);
});

it("shares the preferences between its windows without answering itself", async () => {
    const main = await open();
    await main.getByRole("heading", { name: "Downloaded" }).waitFor();
    const other = await openBeside(main);
    await other.getByRole("heading", { name: "Downloaded" }).waitFor();

    await other.evaluate(() => {
        const counted = globalThis as unknown as { writes: number };
        counted.writes = 0;
        const { setItem } = Storage.prototype;
        Storage.prototype.setItem = function (key, text) {
            if (key === "pexlo.prefs") counted.writes++;
            setItem.call(this, key, text);
        };
    });
    await main.evaluate(() => {
        localStorage.setItem(
            "pexlo.prefs",
            JSON.stringify({ accessibility: { textSize: 130, contrast: "high" }, appearance: { app: { theme: "ember" } } }),
        );
    });
    await other.waitForFunction(() => document.documentElement.style.fontSize === "135.2%");
    expect(
        await other.evaluate(() => {
            const { dataset, style } = document.documentElement;
            const counted = globalThis as unknown as { writes: number };
            return [
                dataset.contrast,
                dataset.theme,
                style.getPropertyValue("--color-moss-400"),
                style.getPropertyValue("--color-line"),
                counted.writes,
            ];
        }),
    ).toEqual(["high", "ember", "#ff8a3d", "", 0]);
});
