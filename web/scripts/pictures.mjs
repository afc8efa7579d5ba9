// Pictures of every view in every state, at two sizes and with larger text, for people to look at, and what in them
// keeps others out. What scrolls is shown at its end too, in a picture whose name ends with "-end":
//     npm run pictures              all of them, into pictures/
//     npm run pictures -- library   those whose name contains "library"
//     npm run pictures -- library '{"accessibility":{"textSize":160}}'   with these preferences
//
// Each feature lists its own in a pictures.mjs beside its views:
//     export const pictures = [{ name: "library-empty", address: "?demo=empty", show: (page) => page.click("…") }];

import { mkdir, readdir } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { barriers, startBrowser } from "./browser.mjs";

const SIZES = [
    [900, 600],
    [1600, 1000],
];
const TARGET = fileURLToPath(new URL("../pictures", import.meta.url));
const FEATURES = new URL("../src/features/", import.meta.url);

const LARGER = JSON.stringify({ accessibility: { textSize: 130 } });

const isPrefs = (argument) => argument.startsWith("{");
const given = process.argv.slice(2).find(isPrefs);
const passes = given
    ? [["-prefs", given]]
    : [
          ["", undefined],
          ["-larger", LARGER],
      ];
const wanted = process.argv.slice(2).filter((argument) => !isPrefs(argument));
const listed = await Promise.all(
    (await readdir(FEATURES)).map((feature) =>
        import(new URL(`${feature}/pictures.mjs`, FEATURES)).catch((error) => {
            if (error.code !== "ERR_MODULE_NOT_FOUND") throw error;
            return { pictures: [] };
        }),
    ),
);
const jobs = listed
    .flatMap(({ pictures }) => pictures)
    .filter(({ name }) => wanted.length === 0 || wanted.some((part) => name.includes(part)))
    .flatMap((picture) => (picture.sizes ?? SIZES).map((size) => ({ ...picture, size })))
    .flatMap((picture) => passes.map(([mark, prefs]) => ({ ...picture, mark, prefs })));

await mkdir(TARGET, { recursive: true });
let failed = 0;
await Promise.all([1, 2, 3].map(takePictures));
console.log(`${failed ? `${failed} failed, the others are` : "They are"} in ${TARGET}`);
process.exitCode = failed ? 1 : 0;

async function takePictures() {
    const browser = await startBrowser();
    for (let job = jobs.shift(); job; job = jobs.shift()) {
        const name = `${job.name}-${job.size[0]}${job.mark}`;
        const page = await browser.open(job.address, job.size, { prefs: job.prefs });
        const takePicture = (file) => page.screenshot({ path: `${TARGET}/${file}.png`, omitBackground: job.transparent });
        const complaints = [];
        page.on("pageerror", (error) => complaints.push(error.message));
        page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
        try {
            await page.waitForSelector("#app main, #app .toast"); // the first screen stands
            await page.waitForTimeout(400);
            await job.show?.(page);
            await page.waitForTimeout(800); // for what fades in
            await takePicture(name);
            complaints.push(...(await barriers(page)));
            if (await page.evaluate(scrollToEnd)) {
                await page.waitForTimeout(800);
                await takePicture(`${name}-end`);
            }
        } catch (error) {
            complaints.push(String(error));
        }
        if (complaints.length) failed++;
        console.log(name, ...complaints);
    }
    await browser.close();
}

// Whether anything moved: a chat stands at its end already.
function scrollToEnd() {
    const moved = [...document.querySelectorAll("body *")].filter((area) => {
        if (!/auto|scroll|overlay/.test(getComputedStyle(area).overflowY)) return false;
        const before = area.scrollTop;
        area.scrollTop = area.scrollHeight;
        return area.scrollTop > before;
    });
    return moved.length > 0;
}
