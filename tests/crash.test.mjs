// A game goes on while Pexlo is killed and started again: nothing of the play is lost.

import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { laySamplePc, openDesk, start, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-crash-"));
const pc = join(folder, "pc"),
    data = join(folder, "home");
let desk;

before(async () => {
    laySamplePc(pc);
    // The game's window must outlive the program that the driver starts and ends.
    desk = await openDesk();
});
after(async () => {
    await desk?.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

test("a killed Pexlo goes on with the game that was being played", async () => {
    let pexlo = await start({ pc, data, desk });
    let main = await pexlo.window("main");
    const listed = async () => (await main.invoke("library_local")).find(({ name }) => name === "Glimmerhaul");
    const { key } = await until(listed, "the game in the library");
    await main.invoke("play_game", { key });
    const before = await playing(main);
    assert.equal(before.key, key);
    await pexlo.kill();

    pexlo = await start({ pc, data, desk });
    main = await pexlo.window("main");
    assert.deepEqual(await playing(main), before);
    await main.invoke("stop_game", { key });
    await pexlo.stop();
});

const playing = (main) => until(async () => (await main.invoke("app_state")).playing, "the game to be played");
