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

test("whoever asks to write may, once the request is accepted", async () => {
    await main.click("text=Friends");
    await main.click("text=Wants to write to you");
    const chat = await pexlo.window("chat-stranger_42");
    await chat.see("You can write to each other once you both follow each other.");
    await main.click(named("Accept Pim van Dorp"));
    await chat.type("textarea", "Welcome");
    await chat.page.keyboard.press("Enter");
    const last = async () => (await main.invoke("messages_with", { username: "stranger_42" })).items.at(-1).body;
    await until(async () => (await last()) === "Welcome", "the answer");
    await main.page.waitForFunction(() => !document.body.innerText.includes("Wants to write to you"));
});

test("somebody without friends can answer a request too", async () => {
    const newcomer = await startSignedIn({ service, as: "stranger_42" });
    try {
        service.peer.push({ type: "message", from: "kora", to: "stranger_42", text: "Hello, newcomer" });
        await newcomer.main.click("text=Friends");
        await newcomer.main.see("Nobody here yet");
        await newcomer.main.click(named("Accept Kora Lind"));
        await newcomer.main.page.waitForFunction(() => !document.body.innerText.includes("Wants to write to you"));
    } finally {
        await newcomer.pexlo.stop();
    }
});

test("whoever is followed back is a friend at once, also by a double click", async () => {
    await main.see("13 friends");
    await main.click(named("Pim van Dorp"));
    await main.see("New here!");
    await (await main.page.waitForSelector(named("Follow"))).click({ count: 2, delay: 50 });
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

test("what somebody types about themselves waits until it is saved, also while the window is closed", async () => {
    const field = () => main.page.waitForSelector("form textarea");
    const text = async () => (await field()).evaluate(({ value }) => value);
    const words = `${await text()} And foxes.`;
    await (await field()).press("End");
    await main.page.keyboard.type(" And foxes.");
    await main.click("text=Devices");
    await main.click("text=My account");
    assert.equal(await text(), words);

    await main.click(named("Close")).catch(() => {}); // the window goes with the button
    await until(async () => !(await pexlo.windows()).includes("main"), "the window to close");
    await pexlo.again();
    main = await pexlo.window("main");
    await main.click("text=Settings");
    await main.click("text=My account");
    await until(async () => (await text()) === words, "the text");
    await main.click(named("Save"));
    await until(async () => (await main.invoke("account_read")).bio === words, "the text to be saved");
});

async function goToTheBrowserAndBack() {
    await main.invoke("chat_open", { username: "kora" }); // takes the keyboard, as a browser does
    await pexlo.window("chat-kora");
    await until(() => main.evaluate(() => !document.hasFocus()), "the keyboard to be elsewhere");
    await main.invoke("window_show");
}

test("a plan that was bought in the browser is there when its buyer comes back", async () => {
    await main.click("text=Premium");
    await main.see("You use Pexlo for free");
    const plan = await main.invoke("premium_overview");
    const bought = { ...plan, active: true, plan: plan.plans[0].plan };
    service.peer.script({ on: "GET A/app/premium", body: bought, times: 10 });
    await goToTheBrowserAndBack();
    await main.see("This is yours");
});

test("so is a game that was bought there", async () => {
    await main.click("text=Library");
    await main.click("main ::-p-text(Store)");
    await main.click("main ::-p-text(Buy)");
    const buy = (offers) => offers.map((offer) => ({ ...offer, owned: true }));
    service.peer.script({ on: "GET A/store/games", change: buy, times: 10 });
    await goToTheBrowserAndBack();
    await main.page.waitForSelector(named("Install Umbra Kart League"));

    const asked = () => service.peer.requests("GET A/store/games").length;
    const earlier = asked();
    await goToTheBrowserAndBack();
    await main.invoke("shop_rows");
    assert.equal(asked(), earlier + 1, "it is looked for no more");
});

test("so is an account that was linked there, and a service that is away then takes nothing from the page", async () => {
    await main.click('nav[aria-label="Places"] button::-p-text(Settings)');
    await main.click('nav[aria-label="Settings"] button::-p-text(Linked accounts)');
    await main.page.waitForSelector('[aria-label="Link Xbox"]');
    const on = "GET A/app/accounts";
    const link = (answer) => ({ ...answer, linked: [...answer.linked, { provider: "XBOX", accountName: "MiraX" }] });
    service.peer.script({ on, change: link });
    await goToTheBrowserAndBack();
    await main.see("MiraX");
    service.peer.script({ on, status: 502, times: 2 });
    const asked = service.peer.request(on);
    await goToTheBrowserAndBack();
    await asked;
    await assert.rejects(main.invoke("account_libraries")); // the page's own answer came before
    await main.see("MiraX");
});

test("a page that could not be read is read again when one comes back to it", async () => {
    const open = async () => {
        await main.click("text=All");
        await main.click("text=What your taste in games is made of");
    };
    service.peer.script({ on: "GET W/users/me/dna", status: 502 });
    await open();
    await main.see("Your taste could not be read");
    await main.click("text=Library");
    await open();
    await main.see("You go for");
});

function download(address) {
    return new Promise((resolve, reject) => {
        get(address, { ca: readFileSync(service.ca) }, async (answer) => resolve(Buffer.concat(await answer.toArray()))).on(
            "error",
            reject,
        );
    });
}
