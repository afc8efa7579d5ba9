// Among people: following somebody, what the bell tells, and being seen under a new name with a new face.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { get } from "node:https";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { start, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-people-"));
let service, pexlo, main;

before(async () => {
    service = await startService();
    pexlo = await start({ service, pc: folder });
    main = await pexlo.window("main");
    await main.see("valid for");
    const code = await main.evaluate(() => [...document.querySelectorAll(".tile")].map((tile) => tile.textContent).join(""));
    service.peer.approve({ code, as: "mira" });
    await main.see("Here is what we found");
    await main.invoke("settings_set", { settings: { onboarded: true } });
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
    await choose("Choose a picture", face);
    await main.see("Is this you?");
    let changed = main.next("app:changed");
    await main.click("text=Use this picture");
    await changed;
    const { avatarUrl } = (await main.invoke("app_state")).profile;
    assert.deepEqual(await download(avatarUrl), readFileSync(face));

    const name = await main.page.waitForSelector("form input");
    await name.click({ count: 3 });
    await name.type("Mira the Great");
    changed = main.next("app:changed");
    await main.click(named("Save"));
    await changed;
    await main.page.waitForSelector(named("You: Mira the Great"));
    assert.equal((await main.invoke("app_state")).profile.displayName, "Mira the Great");
});

// In the system's dialog with that title, by keyboard. It suggests names while somebody types, and the first Return may
// only take the suggestion; one too many would answer the page behind it.
async function choose(title, file) {
    const keyboard = (...command) =>
        execFileSync("xdotool", command, {
            env: { ...process.env, DISPLAY: pexlo.display },
            encoding: "utf8",
            stdio: "pipe",
        }).trim();
    const find = ["search", "--onlyvisible", "--name", `^${title}$`];
    const open = () => {
        try {
            return keyboard(...find) !== "";
        } catch {
            return false; // it finds nothing
        }
    };
    keyboard(find[0], "--sync", ...find.slice(1), "windowactivate", "--sync", "type", file);
    while (open()) {
        keyboard("key", "Return");
        const patience = Date.now() + 3000;
        await until(() => !open() || Date.now() > patience);
    }
}

function download(address) {
    return new Promise((resolve, reject) => {
        get(address, { ca: readFileSync(service.ca) }, async (answer) => resolve(Buffer.concat(await answer.toArray()))).on(
            "error",
            reject,
        );
    });
}
