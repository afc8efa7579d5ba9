import assert from "node:assert/strict";
import { createHash } from "node:crypto";
import { after, before, test } from "node:test";

import { start, until } from "./driver.mjs";

let pexlo, main;
before(async () => {
    pexlo = await start();
    main = await pexlo.window("main");
});
after(() => pexlo?.stop());

test("the page calls a command and hears of the change", async () => {
    const before = await main.invoke("app_state");
    assert.equal(before.paired, false);

    const changed = main.next("app:changed");
    const settings = await main.invoke("settings_set", { settings: { friendToasts: !before.settings.friendToasts } });
    await changed;
    assert.deepEqual(settings, { ...before.settings, friendToasts: !before.settings.friendToasts });
    assert.deepEqual((await main.invoke("app_state")).settings, settings);
});

test("a refusal reaches the page as its text", async () => {
    await assert.rejects(main.invoke("call_answer"), (text) => text === "Command call_answer not allowed by ACL");
    await assert.rejects(
        main.invoke("settings_set"),
        (text) =>
            text === "invalid args `settings` for command `settings_set`: command settings_set missing required key settings",
    );
});

test("the page runs under its policy, with its own storage and a frozen prototype", async () => {
    assert.equal(await main.evaluate("Object.isFrozen(Object.prototype)"), true);
    const foreign = await main.evaluate(
        () =>
            new Promise((resolve) => {
                const script = document.createElement("script");
                document.addEventListener("securitypolicyviolation", (event) => resolve(event.effectiveDirective));
                script.src = "https://127.0.0.1:9/foreign.js";
                document.head.append(script);
            }),
    );
    assert.match(foreign, /^script-src/);
    assert.equal(await main.evaluate("localStorage.setItem('x', '1'), localStorage.getItem('x')"), "1");
});

test("the program carries its whole page, and its policy names every script", async () => {
    const policy = await main.evaluate(() => document.querySelector("meta[http-equiv]").content);
    const allowed = policy
        .split("; ")
        .find((rule) => rule.startsWith("script-src"))
        .split(" ");
    const engine = await main.page.createCDPSession();
    await engine.send("Page.enable");
    // The page fetches its parts as it needs them, and only what the engine has parsed has arrived whole.
    const parsed = new Map();
    engine.on("Debugger.scriptParsed", ({ url, scriptId }) => parsed.set(url, scriptId));
    await engine.send("Debugger.enable");
    const scripts = await until(async () => {
        const { resources } = (await engine.send("Page.getResourceTree")).frameTree;
        const urls = resources.filter(({ type }) => type === "Script").map(({ url }) => url);
        return urls.length > 1 && urls;
    }, "the page's scripts");
    for (const url of scripts) {
        assert.match(url, /^pexlo-app:\/\/pexlo\/assets\/[\w.-]+-[\w-]{8}\.js$/);
        const scriptId = await until(() => parsed.get(url), url);
        const { scriptSource } = await engine.send("Debugger.getScriptSource", { scriptId });
        const digest = createHash("sha256").update(scriptSource).digest("base64");
        assert.ok(allowed.includes(`'sha256-${digest}'`), url);
    }
});
