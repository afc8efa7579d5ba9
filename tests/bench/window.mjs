// How quickly page and program talk.
import { start } from "../driver.mjs";

export async function measure() {
    const pexlo = await start();
    try {
        const main = await pexlo.window("main");
        const call = await main.evaluate(async () => {
            const times = [];
            for (let i = 0; i < 1000; i++) {
                const begun = performance.now();
                await pexloNative.invoke("app_state");
                times.push(performance.now() - begun);
            }
            return times.sort((a, b) => a - b)[500];
        });
        // The event is on its way before the answer of the call that causes it.
        const event = await main.evaluate(async () => {
            let heard;
            const stop = pexloNative.listen("app:changed", () => heard());
            await pexloNative.invoke("app_state");
            const times = [];
            for (let i = 0; i < 200; i++) {
                const begun = performance.now();
                const arrived = new Promise((resolve) => (heard = () => resolve(performance.now() - begun)));
                pexloNative.invoke("settings_set", { settings: { closeToTray: true } });
                times.push(await arrived);
            }
            stop();
            return times.sort((a, b) => a - b)[100];
        });
        return [
            { name: "a call from the page and its answer, median", value: call, unit: "ms", limit: "1 ms" },
            {
                name: "a call and the event that it causes, median",
                value: event,
                unit: "ms",
                limit: "2 ms",
                note: "1 ms for each",
            },
        ];
    } finally {
        await pexlo.stop();
    }
}

/** Milliseconds from a start with these options of the driver's to the first picture of its page. */
export const timeToPaint = (options) =>
    timeTo(options, () => {
        const [paint] = performance.getEntriesByName("first-contentful-paint");
        return paint && performance.timeOrigin + paint.startTime;
    });

/** The same to the first picture with games in it, as the engine notes it: who asks at each frame hears of it late. */
export const timeToLibrary = (options) =>
    timeTo(options, async () => {
        const [games] = await new Promise((hear) => {
            new PerformanceObserver((list) => hear(list.getEntries())).observe({ type: "element", buffered: true });
        });
        return performance.timeOrigin + games.renderTime;
    });

/** The same until the covers of all games in view are there. */
export const timeToCovers = (options) =>
    timeTo(options, () => {
        const covers = [...document.querySelectorAll(".tile img")].filter(
            (cover) => cover.getBoundingClientRect().top < innerHeight,
        );
        if (!covers.length || !covers.every(({ complete }) => complete)) return null;
        const came = covers.map(({ src }) => performance.getEntriesByName(src)[0].responseEnd);
        return performance.timeOrigin + Math.max(...came);
    });

// `moment` is asked in the page at each frame, until it gives the time.
async function timeTo(options, moment) {
    const started = await start(options);
    try {
        const page = await started.anyPage();
        const reached = await page.waitForFunction(moment, { polling: "raf", timeout: 0 });
        return (await reached.jsonValue()) - started.launchedAt;
    } finally {
        await started.kill();
    }
}
