// A person's first evening with Pexlo, by clicks: sign in, the first steps, the library, a game played, stopped and
// rated.

import assert from "node:assert/strict";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { laySamplePc, start } from "./driver.mjs";

const pc = mkdtempSync(join(tmpdir(), "pexlo-pc-"));
let service, pexlo, main;

before(async () => {
    laySamplePc(pc);
    service = await startService();
    pexlo = await start({ service, pc });
    main = await pexlo.window("main");
});
after(async () => {
    await pexlo?.stop();
    await service?.stop();
    rmSync(pc, { recursive: true, force: true });
});

test("signs in with the code that the window shows", async () => {
    await pexlo.signIn("mira");
    await main.see("Here is what we found");
});

test("finds an account there that was linked in the browser meanwhile", async () => {
    await main.see("Not linked on");
    const link = (answer) => ({ ...answer, linked: [...answer.linked, { provider: "XBOX", accountName: "MiraX" }] });
    service.peer.script({ on: "GET A/app/accounts", change: link });
    await main.evaluate(() => dispatchEvent(new Event("focus"))); // as a window that comes to the front again
    await main.see("as MiraX");
});

test("takes the first steps into the library", async () => {
    await main.click("text=Continue");
    await main.see("Add what you will use");
    await main.click("text=Continue");
    await main.see("Almost there");
    await main.click("text=Start Pexlo");
    await main.see("How should your servers look?");
    await main.click("text=Done");
    await main.see("Downloaded");
    await main.see("Tidewright");
    assert.equal((await main.invoke("app_state")).settings.onboarded, true);
});

test("the pages of games that were looked at do not pile up in memory", async () => {
    const engine = await main.page.createCDPSession();
    // By the page's own means: what the test gets hold of would stay, too.
    const look = async (game) => {
        await main.evaluate((game) => document.querySelectorAll("[data-cell] [data-focus]")[game].click(), game);
        await main.page.waitForFunction(() => !!document.querySelector(".screenshots"));
        await main.evaluate(() => {
            document.querySelector(".screenshots button").focus({ preventScroll: true });
            [...document.querySelectorAll("nav button")].find((button) => button.textContent.trim() === "Library").click();
        });
        await main.page.waitForFunction(() => !document.querySelector(".screenshots"));
    };
    const kept = async (from, to) => {
        for (let game = from; game < to; game++) await look(game);
        await engine.send("HeapProfiler.collectGarbage");
        return (await main.page.metrics()).Nodes;
    };
    const first = await kept(0, 8); // the last eight are there for the way back
    const more = (await kept(8, 15)) - first;
    assert.ok(more < 2000, `${more} more elements`); // one page has about 500
});

test("plays a game, rates it and closes it", async () => {
    await main.type("input[placeholder='Find in the library']", "Glimmerhaul");
    await main.click("[data-cell] [data-focus]");
    await main.page.waitForFunction(() => document.querySelector(".poster img")?.naturalWidth > 0);

    await main.click("text=Play now");
    await main.see("Playing now");
    assert.equal((await main.invoke("app_state")).playing.name, "Glimmerhaul");

    const stars = await main.page.waitForSelector("[role=slider]");
    const { width, height } = await stars.boundingBox();
    const rated = service.peer.request("PUT A/app/games/{slug}/rating");
    await stars.click({ offset: { x: width * 0.65, y: height / 2 } });
    assert.deepEqual((await rated).body, { value: 7 });
    await main.see("Rated");

    await main.click("text=Stop");
    await main.click("text=Close the game");
    await main.see("Play now");
    assert.equal((await main.invoke("app_state")).playing, null);
});
