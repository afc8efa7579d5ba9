// A desk with a session bus and nothing on it: no sound server, keyring, accessibility bus or tray.

import assert from "node:assert/strict";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { startChatter } from "./chatters.mjs";
import { openDesk, until } from "./driver.mjs";

let desk, service, pexlo;

before(async () => {
    [desk, service] = await Promise.all([openDesk({ bus: true }), startService()]);
    pexlo = await startChatter(service, "mira", { desk, pc: desk.folder });
});
after(async () => {
    await pexlo?.stop();
    await Promise.all([desk?.close(), service?.stop()]);
});

const picture = (window, name) => process.env.PEXLO_PICTURES && window.picture(join(process.env.PEXLO_PICTURES, `${name}.png`));

test("each feature says in its settings what it lacks", async () => {
    const { main } = pexlo;
    await main.click("::-p-aria(Settings)");
    for (const [page, words] of [
        ["Voice", "finds no sound server"],
        ["Encryption", "No keyring took your keys"],
        ["Privacy", "No accessibility bus runs"],
    ]) {
        await main.click(`nav button ::-p-text(${page})`);
        await main.see(words);
        await picture(main, `lacks-${page}`);
    }
});

test("a closed window tells how to get it back, and that way works", async () => {
    await pexlo.notesStay(30);
    await pexlo.main.invoke("window_control", { action: "close" }).catch(() => {}); // the page goes before the answer
    await (await pexlo.window("tray-toast")).see("Start Pexlo again");
    await until(async () => !(await pexlo.windows()).includes("main"), "the window to close");
    assert.equal(await pexlo.again(), 0);
    assert.equal((await (await pexlo.window("main")).invoke("app_state")).paired, true);
});
