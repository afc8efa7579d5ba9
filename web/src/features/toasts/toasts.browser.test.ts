import { expect, it } from "vitest";
import { useBrowser } from "../../../tests/page";

const open = useBrowser();

async function openToast(name: string) {
    const page = await open(`?window=${name}`, [460, 200]);
    await page.clock.install({ time: 0 });
    await page.clock.pauseAt(1000); // a slow machine must not age the toast
    await page.reload();
    const toast = page.locator(".toast");
    while (!(await toast.count())) await page.clock.runFor(20);
    const shown = async () => ((await toast.getAttribute("class")) ?? "").includes("shown");
    return { page, shown };
}

it.each([
    ["toast", 7200],
    ["message-toast", 10200],
    ["clip-toast", 6400],
    ["link-toast&name=Living%20room", 7900],
])("%s comes in at once and goes after %i ms", async (name, stays) => {
    const { page, shown } = await openToast(name);
    await page.clock.runFor(100);
    expect(await shown()).toBe(true);
    await page.clock.runFor(stays - 200);
    expect(await shown()).toBe(true);
    await page.clock.runFor(300);
    expect(await shown()).toBe(false);
});

it("stays for a second message, and comes back for one that is late", async () => {
    const { page, shown } = await openToast("message-toast");
    const update = () =>
        page.evaluate(() => (globalThis as unknown as { pexloEmit(event: string): void }).pexloEmit("message-toast:update"));
    await page.clock.runFor(11_000);
    expect(await shown()).toBe(false);
    await update();
    await page.clock.runFor(100);
    expect(await shown()).toBe(true);
    await page.clock.runFor(8_300);
    expect(await shown()).toBe(true);
    await page.clock.runFor(300);
    expect(await shown()).toBe(false);
});

it("stands at the side that its window is opened for", async () => {
    const page = await open("?window=toast&side=left", [460, 200]);
    expect((await page.locator(".toast").boundingBox())!.x).toBeLessThan(20);
});

it("grows at once when motion is switched off", async () => {
    const page = await open("?window=toast", [460, 200]);
    await page.addInitScript(() => {
        localStorage.setItem("pexlo.prefs", JSON.stringify({ accessibility: { reduceMotion: "on" } }));
        const seconds: number[] = [];
        addEventListener("transitionend", ({ elapsedTime }) => seconds.push(elapsedTime));
        Object.assign(globalThis, { seconds });
    });
    await page.reload();
    const grown = await page.waitForFunction(() => {
        const { seconds } = globalThis as unknown as { seconds: number[] };
        return seconds.length > 0 && seconds;
    });
    expect(Math.max(...((await grown.jsonValue()) as number[]))).toBeLessThan(0.01);
});

it("has the chosen colours, and no text that its window has no room for", async () => {
    const page = await open("?window=toast", [460, 200]);
    await page.addInitScript(() => {
        const prefs = { accessibility: { saturation: 0, textSize: 200 }, appearance: { app: { theme: "ember" } } };
        localStorage.setItem("pexlo.prefs", JSON.stringify(prefs));
    });
    await page.reload();
    const looks = await page.locator(".toast").evaluate((toast) => {
        const { filter } = getComputedStyle(document.body);
        return [filter, getComputedStyle(toast).color, getComputedStyle(document.documentElement).fontSize];
    });
    expect(looks).toEqual(["saturate(0)", "rgb(246, 236, 228)", "16px"]);
});
