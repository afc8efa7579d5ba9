// How quickly the window is there, and how quickly page and program talk.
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
        const [own, bare] = await compareStarts();
        return [
            { name: "a call from the page and its answer, median", value: call, unit: "ms", limit: "1 ms" },
            { name: "a call and the event that it causes, median", value: event, unit: "ms", limit: "1 ms for the event" },
            {
                name: "from start to the painted main window",
                value: own,
                unit: "ms",
                limit: `${Math.round(bare * 1.3)} ms`,
                note: `1.3 times a bare window's ${Math.round(bare)} ms`,
            },
        ];
    } finally {
        await pexlo.stop();
    }
}

// Side by side and in turns, the median of each.
async function compareStarts() {
    const own = [],
        bare = [];
    for (let i = 0; i < 7; i++) {
        own.push(await timeToPaint());
        bare.push(await timeToPaint(process.env.PEXLO_BARE_WINDOW));
    }
    return [own, bare].map((times) => times.sort((a, b) => a - b)[3]);
}

export async function timeToPaint(program) {
    const started = await start({ program });
    try {
        const page = await started.anyPage();
        const painted = await page.evaluate(
            () =>
                new Promise((resolve) => {
                    const look = () => {
                        const [paint] = performance.getEntriesByName("first-contentful-paint");
                        if (paint) resolve(performance.timeOrigin + paint.startTime);
                        else setTimeout(look, 10);
                    };
                    look();
                }),
        );
        return painted - started.launchedAt;
    } finally {
        await started.kill();
    }
}
