// The setup window beside a bare one, installing beside a plain copy, and an update's check beside the minisign tool.

import { execFileSync } from "node:child_process";
import { appendFileSync, copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { startService } from "../../service/service.mjs";
import { start } from "../driver.mjs";
import { memoryOf } from "../usage.mjs";
import { timeToPaint } from "./window.mjs";

export const needs = ["bare_window"];

export async function measure() {
    const folder = mkdtempSync(join(tmpdir(), "pexlo-bench-"));
    const download = join(folder, "download");
    const bare = process.env.PEXLO_BARE_WINDOW;
    copyFileSync(process.env.PEXLO_PROGRAM, download);
    try {
        const paints = await inTurns(
            () => timeToPaint({ program: download }),
            () => timeToPaint({ program: bare }),
        );
        const memories = await inTurns(
            () => memoryWhenShown(download, "Install"),
            () => memoryWhenShown(bare, "."),
        );
        return [
            row("from start to the painted setup window", paints, "ms", 1.3, "a bare window's"),
            row("the setup window's memory", memories, "MB", 1.15, "a bare window's"),
            row("installing", await installing(download), "ms", 3, "cp and sync:"),
            row("checking an update's signature", await checking(download), "ms", 1.5, "minisign -V:"),
        ];
    } finally {
        rmSync(folder, { recursive: true, force: true });
    }
}

function row(name, [value, yardstick], unit, times, whose) {
    const note = `${times} times ${whose} ${Math.round(yardstick)} ${unit}`;
    return { name, value, unit, limit: `${Math.round(yardstick * times)} ${unit}`, note };
}

// The median of each.
async function inTurns(...measures) {
    const figures = measures.map(() => []);
    for (let round = 0; round < 5; round++) for (const [i, one] of measures.entries()) figures[i].push(await one());
    return figures.map((all) => all.sort((a, b) => a - b)[2]);
}

async function timeOf(work) {
    const begun = performance.now();
    await work();
    return performance.now() - begun;
}

async function memoryWhenShown(program, text) {
    const started = await start({ program });
    try {
        const page = await started.anyPage();
        await page.waitForFunction(
            (text) => document.body?.innerText.includes(text) && performance.getEntriesByName("first-contentful-paint").length,
            {},
            text,
        );
        return memoryOf(started.pid);
    } finally {
        await started.kill();
    }
}

// Each time into a home that has seen nothing of Pexlo.
function installing(program) {
    const options = { desktopShortcut: true, startWithWindows: true };
    const copy = `${program}.copy`;
    return inTurns(
        async () => {
            const pexlo = await start({ program });
            try {
                const setup = await pexlo.window("setup");
                await setup.see("Track the games you play");
                return await timeOf(() => setup.invoke("setup_install", { options }));
            } finally {
                await pexlo.stop();
            }
        },
        () => {
            rmSync(copy, { force: true });
            return timeOf(() => execFileSync("sh", ["-c", 'cp "$0" "$1" && sync "$1"', program, copy]));
        },
    );
}

// A good signature would end the program. With one byte more the file is read to its end just the same, and refused.
async function checking(program) {
    const file = `${program}.newer`; // what runs already is not offered
    copyFileSync(program, file);
    appendFileSync(file, "x");
    const service = await startService();
    const pexlo = await start({ service });
    try {
        const main = await pexlo.window("main");
        const { signature } = service.peer.push({ type: "update", version: "99.0.0", file });
        writeFileSync(`${file}.minisig`, Buffer.from(signature, "base64"));
        return await inTurns(
            async () => {
                do await main.invoke("update_check");
                while (["checking", "downloading"].includes((await main.invoke("app_state")).update.state));
                appendFileSync(join(pexlo.home, "data/net.pexlo.desktop/updates/pexlo-99.0.0"), "x");
                return timeOf(() =>
                    main.invoke("update_install").catch((why) => why.includes("signature") || Promise.reject(why)),
                );
            },
            () => timeOf(() => execFileSync("minisign", ["-V", "-p", join(dirname(service.ca), "update.pub"), "-m", file])),
        );
    } finally {
        await pexlo.stop();
        await service.stop();
    }
}
