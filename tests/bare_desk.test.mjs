// A desk with a session bus and nothing on it: no sound server, keyring, accessibility bus or tray. Its window manager
// guards the keyboard.

import assert from "node:assert/strict";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { startChatter } from "./chatters.mjs";
import { openDesk, start, until } from "./driver.mjs";

let desk, service, pexlo;

before(async () => {
    [desk, service] = await Promise.all([openDesk({ bus: true, windowManager: "metacity" }), startService()]);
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

test("a window that the person asks for comes in front of the program they typed in", async () => {
    const { main } = pexlo;
    desk.spawn("xmessage", ["-geometry", "1400x900", "Somebody types here."]);
    const [other] = (await desk.run("xdotool", ["search", "--sync", "--onlyvisible", "--class", "Xmessage"])).split("\n");
    const openChat = () => main.invoke("chat_open", { username: "kora" });
    for (const [ask, name] of [
        [() => pexlo.again(), /^Pexlo$/],
        [openChat, /^Kora/],
        [openChat, /^Kora/], // it is there already
    ]) {
        await desk.run("xdotool", ["windowactivate", "--sync", other]);
        // As a program notes it when a key reaches it, in the display's time.
        const now = (process.hrtime.bigint() / 1_000_000n) & 0xffffffffn;
        await desk.run("xprop", ["-id", other, "-f", "_NET_WM_USER_TIME", "32c", "-set", "_NET_WM_USER_TIME", `${now}`]);
        await ask();
        const inFront = () => desk.run("xdotool", ["getactivewindow", "getwindowname"]).catch(() => "");
        await until(async () => name.test((await inFront()).trim()), `a window named ${name} in front`);
    }
    await (await pexlo.window("chat-kora")).invoke("window_control", { action: "close" }).catch(() => {});
});

test("the main window fits into a small screen", async (t) => {
    const small = await openDesk({ size: "800x560" });
    t.after(small.close);
    const other = await start({ desk: small });
    t.after(other.stop);
    const main = await other.window("main");
    await until(async () => (await main.evaluate("`${innerWidth} x ${innerHeight}`")) === "800 x 560", "its size");
});

test("without a display the program says so", async () => {
    await assert.rejects(start({ env: { DISPLAY: ":none" } }), /ended at its start with 1:\nPexlo finds no display: [^\n]+\n$/);
});

test("a closed window tells how to get it back, and that way works", async () => {
    await pexlo.notesStay(30);
    await pexlo.main.invoke("window_control", { action: "close" }).catch(() => {}); // the page goes before the answer
    await (await pexlo.window("tray-toast")).see("Start Pexlo again");
    await until(async () => !(await pexlo.windows()).includes("main"), "the window to close");
    assert.equal(await pexlo.again(), 0);
    assert.equal((await (await pexlo.window("main")).invoke("app_state")).paired, true);
});
