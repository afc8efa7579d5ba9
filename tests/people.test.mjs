// Among people: following somebody, what the bell tells, and being seen under a new name with a new face.

import assert from "node:assert/strict";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { get } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { choose } from "./dialogs.mjs";
import { startSignedIn, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-people-"));
let service, pexlo, main;

before(async () => {
    service = await startService();
    ({ pexlo, main } = await startSignedIn({ service, pc: folder, as: "mira" }));
});
after(async () => {
    await pexlo?.stop();
    await service?.stop();
    rmSync(folder, { recursive: true, force: true });
});

const named = (name) => `::-p-aria(${name})`;

test("whoever is followed back is a friend at once", async () => {
    await main.click("text=Friends");
    await main.see("13 friends");
    await main.click(named("Pim van Dorp"));
    await main.see("New here!");
    await main.click(named("Follow"));
    await main.page.waitForSelector(named("Following"));
    await main.click(named("Back"));
    await main.see("14 friends");
});

test("the bell is quiet once all is read", async () => {
    await main.click(named("Notifications, 4 unread"));
    await main.see("Cheaper now");
    await main.click("text=Mark all read");
    await main.page.waitForSelector(named("Notifications"));
    assert.deepEqual(await main.invoke("notifications_unread"), { unread: 0 });
    await main.page.keyboard.press("Escape");
});

test("a new face and a new name are shown everywhere", async () => {
    const face = join(folder, "face.png");
    await main.picture(face);
    await main.click("text=Settings");
    await main.click("text=My account");
    await main.click(named("Change the picture"));
    await choose(pexlo, "Choose a picture", face);
    await main.see("Is this you?");
    const profile = async () => (await main.invoke("app_state")).profile;
    const earlier = await profile();
    await main.click("text=Use this picture");
    await until(async () => (await profile()).avatarUrl !== earlier.avatarUrl, "the new picture");
    const { avatarUrl } = await profile();
    assert.deepEqual(await download(avatarUrl), readFileSync(face));

    const name = await main.page.waitForSelector("form input");
    await name.click({ count: 3 });
    await name.type("Mira the Great");
    await main.click(named("Save"));
    await main.page.waitForSelector(named("You: Mira the Great"));
    assert.equal((await profile()).displayName, "Mira the Great");
});

function download(address) {
    return new Promise((resolve, reject) => {
        get(address, { ca: readFileSync(service.ca) }, async (answer) => resolve(Buffer.concat(await answer.toArray()))).on(
            "error",
            reject,
        );
    });
}
