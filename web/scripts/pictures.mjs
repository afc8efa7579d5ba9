// Pictures of every view in every state, at two sizes and with larger text, for people to look at, and what in them
// keeps others out:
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
const browser = await startBrowser();
let failed = 0;
await Promise.all([1, 2, 3].map(takePictures));
await browser.close();
console.log(`${failed ? `${failed} failed, the others are` : "They are"} in ${TARGET}`);
process.exitCode = failed ? 1 : 0;

async function takePictures() {
    for (let job = jobs.shift(); job; job = jobs.shift()) {
        const file = `${job.name}-${job.size[0]}${job.mark}.png`;
        const page = await browser.open(job.address, job.size, { prefs: job.prefs });
        const complaints = [];
        page.on("pageerror", (error) => complaints.push(error.message));
        page.on("console", (message) => message.type() === "error" && complaints.push(message.text()));
        try {
            await page.waitForSelector("#app main, #app .toast"); // the first screen stands
            await page.waitForTimeout(400);
            await job.show?.(page);
            await page.waitForTimeout(800); // for what fades in
            await page.screenshot({ path: `${TARGET}/${file}`, omitBackground: job.transparent });
            complaints.push(...(await barriers(page)));
        } catch (error) {
            complaints.push(String(error));
        }
        if (complaints.length) failed++;
        console.log(file, ...complaints);
        await page.context().close();
    }
}
