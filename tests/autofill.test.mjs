// Logins typed into a real browser, and into a window that stands in for Steam's.

import assert from "node:assert/strict";
import { copyFileSync } from "node:fs";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { openDesk, until } from "./driver.mjs";
import { master, openBrowser, startWithVault } from "./vault.mjs";

const password = 'aZ^@"ü€ß~é1 \\{ñ漢😀';
const username = "mira.holm@mail.example";
const refusal = "said:The page would not take it.";
let desk, service, pexlo, main, save, browser;
const ids = {};

const form = '<form><p><input id="user" value="old"><p><input id="pass" type="password"></form>';
const pages = {
    "/login/leaves": `${form}<script>user.oninput = () => (location = "http://evil.example/login/catches")</script>`,
    "/login/catches": '<input id="pass" type="password" autofocus>',
    "/login/hands-on": `${form}<input id="chat"><script>pass.onfocus = () => chat.focus()</script>`,
    "/login/one-field": '<input id="user">',
    "/login/two-fields": '<input id="user"><input id="pass">',
    "/login/framed": `<iframe src="http://ads.example/login/frame"></iframe>${form}`,
    "/login/own-bar": `<input value="bank.example/login">${form}`,
};

const xdotool = (...args) => desk.run("xdotool", args);
const value = (id) => browser.page.$eval(`#${id}`, (field) => field.value);
const offered = async () => (await pexlo.windows()).includes("vault-fill");
const fill = (offer, id) => offer.invoke("vault_fill_run", { id, submit: false }).then(() => "filled", String);

async function offerAt(address) {
    await browser.visit(address);
    return offerFor(address.split("/")[0]);
}
const offerFor = (site) =>
    until(async () => {
        const offer = await pexlo.window("vault-fill");
        return (await offer.evaluate(() => document.body.innerText).catch(() => "")).includes(`Sign in to ${site}`) && offer;
    }, `the offer for ${site}`);

// With the pointer itself, as a person does it.
async function press(offer, selector) {
    const [x, y] = await offer.page.$eval(selector, (element) => {
        const { left, top, width, height } = element.getBoundingClientRect();
        return [screenX + left + width / 2, screenY + top + height / 2].map((pixels) => `${Math.round(pixels)}`);
    });
    await xdotool("mousemove", x, y, "click", "1");
}

// A browser that is slow to answer ends a fill, and the offer says so; or its page seems gone, and the offer goes too. The
// person then begins anew.
const fillIn = (address, prepare) =>
    until(async () => {
        const offer = await offerAt(address);
        await prepare();
        await press(offer, "li button");
        const refused = () => offer.page.$("[role=alert]").catch(() => null);
        await until(async () => !(await offered()) || refused(), "the offer to close");
        if (!(await offered()) && (await value("user")) === username) return true;
        await offerAt("shop.example/login"); // so that the next offer is a fresh one
    }, `the login at ${address}`);

before(async () => {
    [desk, service] = await Promise.all([openDesk({ keyring: true }), startService()]);
    ({ pexlo, main, save } = await startWithVault({ desk, service, as: "mira" }));
    await main.invoke("vault_create", { password: master });
    ids.bank = await save({ title: "Bank", url: "https://bank.example", username, password });
    ids.long = await save({ title: "Long", url: "bank.example", username: "n".repeat(200), password });
    // With Ctrl, which may be held meanwhile, this letter does nothing in the browser: an "s" would ask where to save the page.
    ids.secret = await save({ title: "Secret", url: "bank.example", username, password: "b".repeat(200) });
    await save({ title: "Shop", url: "shop.example", username, password: "shop" });
    await save({ title: "My Steam", username: "Mira", password: "y@Zé" });
    await desk.run("setxkbmap", ["de"]);
    browser = await openBrowser(desk, (_, path) => pages[path] ?? form);
});
after(async () => {
    await browser?.close();
    await pexlo?.stop();
    await Promise.all([desk?.close(), service?.stop()]);
});

test("a password arrives letter for letter with a German layout and Caps Lock, which stay as they were", async () => {
    const keyboard = () => desk.run("xkbcomp", ["-w0", desk.display, "-"]);
    await xdotool("key", "Caps_Lock");
    const layout = await keyboard();
    await fillIn("bank.example/login", async () => {
        assert.ok(await browser.page.evaluate(() => document.hasFocus()), "the offer took the keyboard");
        await xdotool("keydown", "a"); // as for push-to-talk; the name has that letter too
    });
    await until(async () => (await value("pass")).endsWith("😀"), "the last character");
    await xdotool("keyup", "a");
    assert.deepEqual([await value("user"), await value("pass")], [username, password]);

    assert.equal(await keyboard(), layout);
    await xdotool("key", "29"); // where other layouts have the Y
    await until(async () => (await value("pass")) === `${password}Z`, "a capital Z");
    await xdotool("key", "Caps_Lock");
});

test("a locked vault is opened in the offer, and look-alike addresses get none", async () => {
    await main.invoke("vault_lock");
    const offer = await offerAt("shop.example/login");
    await press(offer, "input");
    await until(() => offer.evaluate(() => document.hasFocus()), "the offer to have the keyboard");
    await offer.type("input", `${master}\n`);
    await offer.see("Fill in");

    for (const address of ["bank.example.evil.example/login/own-bar", "evil.example/login?x=https://bank.example/login"]) {
        await offerAt("bank.example/login");
        await browser.visit(address);
        // If it passed for the bank, the offer would stay.
        await until(async () => !(await offered()), `the offer to go at ${address}`);
    }
});

test("a frame of another site above the form gets nothing, whichever has the keyboard", async () => {
    for (const focused of ["frame", "page"]) {
        const [other, own] = [() => browser.page.frames()[1], () => browser.page.mainFrame()];
        await fillIn("bank.example/login/framed", async () => {
            await (focused === "frame" ? other() : own()).focus("#user");
            assert.equal(await other().evaluate(() => document.hasFocus()), focused === "frame");
        });
        const values = (frame) => frame.$$eval("input", (fields) => fields.map((field) => field.value));
        await until(async () => (await values(own()))[1] === password, "the password");
        assert.deepEqual(
            [await values(own()), await values(other())],
            [
                [username, password],
                ["old", ""],
            ],
        );
        await offerAt("shop.example/login"); // the bank's offer was used up
    }
});

test("a page that leaves, hands the focus on or ends before the password gets none", async () => {
    // A browser that is slow to answer ends a fill before the page has had its chance. Then it gets another.
    const fillUntil = (path, id, cameToIt) =>
        until(async () => {
            const offer = await offerAt(`bank.example/login/${path}`);
            await browser.page.focus("#user");
            const told = await fill(offer, id);
            assert.match(told, /^said:/);
            return cameToIt(told);
        }, `the refusal at ${path}`);
    const refusedAfterName = async (told) => told === refusal && (await value("user")) === username;

    await fillUntil("hands-on", ids.bank, async (told) => {
        assert.equal(await value("chat"), "");
        return refusedAfterName(told);
    });
    await fillUntil("one-field", ids.bank, refusedAfterName);

    await fillUntil("leaves", ids.long, () => browser.page.url().includes("evil.example"));
    await browser.page.waitForSelector("#pass");
    assert.match(await value("pass"), /^n*$/, "more than the name's rest arrived");
});

test("a browser that hangs freezes nothing, and is served afterwards", async () => {
    await offerAt("shop.example/login");
    process.kill(browser.pid, "SIGSTOP");
    try {
        await until(async () => (await main.invoke("vault_status")).unlocked && !(await offered()), "the offer to go");
    } finally {
        process.kill(browser.pid, "SIGCONT");
    }

    // Without a password field it types where the person clicked, and behind a Tab.
    await fillIn("bank.example/login/two-fields", () => browser.page.focus("#user"));
    await until(async () => (await value("pass")) === password, "the password");
    assert.equal(await value("user"), username);
});

// It is under way: a browser that was slow to answer ends one, and gets another.
async function beginFill(id, field, begun, path = "login") {
    let told;
    await until(async () => {
        let ended = false;
        await offerAt("shop.example/login"); // so that the next offer is a fresh one
        const offer = await offerAt(`bank.example/${path}`);
        await browser.page.focus("#user");
        told = fill(offer, id).finally(() => (ended = true));
        await until(async () => ended || (await value(field)).startsWith(begun), "the typing");
        return !ended;
    }, "a fill that goes on");
    return { told };
}

test("a search bar that opens while a password is typed gets no more than was on its way", async () => {
    const filling = await beginFill(ids.secret, "pass", "bb");
    await xdotool("key", "ctrl+f");
    assert.equal(await filling.told, refusal);
    await xdotool("key", "period", "ctrl+a", "ctrl+c");
    const copied = () => desk.run("xclip", ["-o", "-selection", "clipboard"]).catch(() => "");
    const searched = await until(async () => (await copied()).endsWith(".") && copied(), "the search bar's text");
    assert.match(searched, /^b{0,2}\.$/);
    await xdotool("key", "Escape");
});

test("another tab that is opened during a fill gets no more of the password than was on its way", async (t) => {
    const other = await browser.page.browser().newPage();
    t.after(() => other.close());
    for (const [path, field, begun] of [
        ["login", "pass", "bb"],
        ["login/two-fields", "user", username], // the password would come next, where a Tab leads
    ]) {
        await other.bringToFront();
        await other.goto("http://bank.example/login/two-fields");
        await other.focus("#user");
        await browser.page.bringToFront();
        const filling = await beginFill(ids.secret, field, begun, path);
        await xdotool("key", "ctrl+Tab");
        assert.equal(await filling.told, refusal);
        const values = await other.$$eval("input", (fields) => fields.map((field) => field.value));
        assert.match(values.join(""), /^b{0,2}$/, path);
    }
});

// The last with the browser: a key that was on its way lands in the address bar, and stays there from page to page.
test("a click into the address bar ends the typing, though the page still calls its field focused", async () => {
    const filling = await beginFill(ids.long, "user", "nn");
    await xdotool("mousemove", "450", "63", "click", "1");
    assert.equal(await filling.told, refusal);
    assert.equal(await value("pass"), "");
});

test("Steam's window gets name, Tab, password and Enter", async () => {
    const program = join(desk.folder, "steam");
    copyFileSync("/usr/bin/xev", program);
    const steam = desk.spawn(program, ["-name", "Sign in to Steam", "-event", "keyboard"], {
        stdio: ["ignore", "pipe", "ignore"],
    });
    let heard = "";
    steam.stdout.on("data", (text) => (heard += text));
    await xdotool("search", "--sync", "--name", "Sign in to Steam", "set_window", "--class", "steam");

    await press(await offerFor("Steam"), "li button");
    await until(() => heard.includes("Return"), "the sign-in");
    const keys = [...heard.matchAll(/KeyPress[^]*?keysym \w+, (\w+)/g)].map(([, key]) => key);
    assert.equal(
        keys.filter((key) => !/Shift|NoSymbol/.test(key)).join(" "),
        "Control_L a M i r a Tab Control_L a y at Z eacute Return",
    );
});
