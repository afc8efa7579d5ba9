// Capturing a moving picture at 1080p, beside bare ffmpeg doing the same.
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

import { openDesk } from "../driver.mjs";
import { readCard, showCard } from "../share/card.mjs";
import { startSharer } from "../share/sharer.mjs";

const SECONDS = 6;
const WAYS = [
    { name: "JPEG at 30", rate: 30, raw: false, bare: ["-pix_fmt", "yuvj420p", "-c:v", "mjpeg", "-q:v", "4"] },
    { name: "NV12 at 60", rate: 60, raw: true, bare: ["-pix_fmt", "nv12", "-c:v", "rawvideo"] },
];

export async function measure() {
    const desk = await openDesk({ size: "1920x1120" });
    const sharer = await startSharer(desk);
    try {
        const rows = [];
        await sharer.main.page._client().send("Network.disable"); // the driver would keep a copy of every picture
        await showCard(desk, "Still", { size: [1920, 1080], motion: "still" });
        const moving = await showCard(desk, "Moving", { size: [1920, 1080], motion: "busy" });
        for (const way of WAYS) {
            const bare = await capturedByFfmpeg(desk, way);
            const own = await shared(sharer, "Moving", way);
            const resting = await shared(sharer, "Still", way);
            const row = (name, value, unit, limit, note) =>
                rows.push({ name: `share, ${way.name}: ${name}`, value, unit, limit, note });
            const each = ({ busy, pictures }) => `${(busy / pictures).toFixed(1)} ms each of ${Math.round(pictures)} a second`;
            row(
                "processor time",
                own.busy / own.pictures / (bare.busy / bare.pictures),
                "× ffmpeg's",
                "1.5",
                `${each(own)}; ${each(bare)}`,
            );
            row(
                "pictures that reach the page",
                own.reached / bare.pictures,
                "× ffmpeg's",
                "at least 0.9",
                `${Math.round(own.video)} a second become video`,
            );
            row("a still window", resting.busy / own.busy, "× a moving one", "0.05");
            row("age in the page, median", await age(desk, sharer, moving, way), "ms", "150 ms");
        }
        return rows;
    } finally {
        await sharer.stop();
        await desk.close();
    }
}

// Milliseconds of the native process, and pictures, in a second: opened as an add-on does, and counted there.
async function shared({ main, pexlo }, title, { rate, raw }) {
    await main.evaluate(openInPage, rate, raw);
    await main.click(`.source-tile[title=${title}]`);
    await main.click(".share-picker .actions .primary");
    await wait(3000);
    // From one report to another, so that its count and ours are of the same time.
    const afterReport = async () => {
        const counts = await main.evaluate(() => nextReport());
        const facts = readFileSync(`/proc/${pexlo.pid}/stat`, "utf8")
            .replace(/^.*\) /, "")
            .split(" ");
        return { at: Date.now(), busy: (Number(facts[11]) + Number(facts[12])) * 10, ...counts };
    };
    const before = await afterReport();
    await wait(SECONDS * 1000 - 500);
    const after = await afterReport();
    await main.evaluate(() => opened.stop());
    const aSecond = (key) => ((after[key] - before[key]) * 1000) / (after.at - before.at);
    return {
        busy: aSecond("busy"),
        pictures: aSecond("pictures"),
        reached: aSecond(raw ? "video" : "files"),
        video: aSecond("video"),
    };
}

function openInPage(rate, raw) {
    localStorage.setItem("pexlo.share.fps", rate);
    __pexlo.prefs.screen.compatible = !raw;
    const counts = { pictures: 0, files: 0, video: 0 };
    const post = (globalThis.post ??= Worker.prototype.postMessage);
    Worker.prototype.postMessage = function (message, transfer) {
        if (message.type === "frame") counts.files++;
        post.call(this, message, transfer);
    };
    let report, onReport;
    globalThis.nextReport = () => new Promise((resolve) => (onReport = resolve));
    const timer = setInterval(() => {
        if (report === (report = __pexlo.captureReport()) || !report) return;
        counts.pictures += report.pictures;
        onReport?.({ ...counts });
    }, 50);
    const write = (frame) => (counts.video++, frame.close());
    void __pexlo.screen.share().then(async (share) => {
        globalThis.opened = share;
        const { readable } = new MediaStreamTrackProcessor({ track: share.stream.getVideoTracks()[0], maxBufferSize: 8 });
        await readable.pipeTo(new WritableStream({ write })).finally(() => clearInterval(timer));
    });
}

async function age(desk, sharer, { id }, { rate, raw }) {
    await sharer.start({ id, raw, quality: `fhd${rate}` });
    await wait(1500);
    const got = await sharer.pictures(5);
    await sharer.main.invoke("share_stop");
    const input = raw ? ["-f", "rawvideo", "-pix_fmt", "nv12", "-s", "1920x1080"] : ["-f", "mjpeg"];
    const output = ["-s", "192x108", "-f", "rawvideo", "-pix_fmt", "rgba", "-"];
    const options = { input: Buffer.concat(got.map(({ bytes }) => bytes)), encoding: "buffer" };
    const pixels = await desk.run("ffmpeg", ["-v", "error", ...input, "-i", "-", ...output], options);
    return got.map(({ at }, i) => at - readCard(pixels.subarray(i * 192 * 108 * 4), 192, 108, at).time).sort((a, b) => a - b)[2];
}

async function capturedByFfmpeg(desk, { rate, bare }) {
    const input = `-f x11grab -framerate ${rate} -video_size 1920x1080 -i ${desk.display}+0,20`;
    const command = `ffmpeg -benchmark ${input} -t ${SECONDS} -fps_mode vfr ${bare.join(" ")} -f null - 2>&1`;
    const log = await desk.run("sh", ["-c", command]);
    const [, user, system] = log.match(/utime=([\d.]+)s stime=([\d.]+)s/).map(Number);
    const frames = Number([...log.matchAll(/frame= *(\d+)/g)].at(-1)[1]);
    return { busy: ((user + system) * 1000) / SECONDS, pictures: frames / SECONDS };
}
