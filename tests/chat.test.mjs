// Two people write to each other from real programs, in a chat and in a channel, and a phone starts a game.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { after, before, test } from "node:test";

import { stranger } from "../service/demonstration/people.mjs";
import { startService } from "../service/service.mjs";
import { startChatter } from "./chatters.mjs";
import { choose } from "./dialogs.mjs";
import { laySamplePc, until } from "./driver.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-chat-"));
const at = (...names) => join(folder, ...names);
const words = "marzipan-lighthouse"; // stands in every message
const content = "quince-drawbridge"; // stands in a file
const oddName = "<img src=x onerror=alert(1)> &amp;.txt";
const running = [];
let service, mira, kora, miras, koras, recoveryKey;

async function signIn(as, name, options) {
    running.push(await startChatter(service, as, { data: at(name), pc: at(name), ...options }));
    return running.at(-1);
}

before(async () => {
    laySamplePc(at("pc"));
    const ffmpeg = (...args) => execFileSync("ffmpeg", ["-loglevel", "error", "-f", "lavfi", "-i", ...args]);
    const h264 = ["-c:v", "libx264", "-preset", "ultrafast", "-pix_fmt", "yuv420p", "-g", "10", "-movflags", "+faststart"];
    ffmpeg("testsrc=1280x800", "-frames:v", "1", at("map.png"));
    ffmpeg("color=black:9000x9000", "-frames:v", "1", "-pix_fmt", "monob", at("huge.png"));
    ffmpeg("testsrc=320x200:rate=10", "-t", "2", ...h264, at("clip.mp4"));
    // Ten minutes, filled up to 60 MB.
    ffmpeg(
        "color=teal:64x64:rate=2",
        "-t",
        "600",
        ...h264,
        "-b:v",
        "800k",
        "-x264-params",
        "nal-hrd=cbr:filler=1",
        "-maxrate",
        "800k",
        "-bufsize",
        "800k",
        at("long.mp4"),
    );
    writeFileSync(at("notes.txt"), `${content} ${randomBytes(100_000).toString("hex")}`);

    service = await startService({ data: at("service") });
    [mira, kora] = await Promise.all([
        signIn("mira", "mira", { pc: at("pc"), env: { PEXLO_DISCORD_CLIENT_ID: "42" } }),
        signIn("kora", "kora"),
    ]);
    recoveryKey = (await mira.main.invoke("e2e_recovery_key")).key;
});
after(async () => {
    await Promise.all(running.map((pexlo) => pexlo.stop()));
    await service?.stop();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

const named = (name) => `[aria-label=${JSON.stringify(name)}]`;
const bubbles = (chat) => chat.evaluate(() => [...document.querySelectorAll(".bubble")].map((one) => one.textContent.trim()));
const shows = (chat, text) => until(async () => (await bubbles(chat)).includes(text), text);
const filesIn = (place) =>
    readdirSync(place, { recursive: true, withFileTypes: true }).flatMap((one) => (one.isFile() ? join(one.path, one.name) : []));
const holding = (text, place) =>
    filesIn(place).filter((file) => ["utf8", "utf16le"].some((form) => readFileSync(file).includes(Buffer.from(text, form))));

async function write(window, text, field = "textarea") {
    await window.click(field);
    await window.page.keyboard.sendCharacter(text);
    await window.page.keyboard.press("Enter");
}

test("a message's note opens its chat, and the answer comes back", async () => {
    miras = await mira.chatWith("kora");
    await kora.notesStay(30);
    await kora.main.invoke("window_control", { action: "minimize" });
    await write(miras, `Ready? ${words}`);
    const note = await kora.window("message-toast");
    await note.see(`Ready? ${words}`);
    await note.evaluate(() => document.querySelector(".toast").click());
    koras = await kora.window("chat-mira");
    await shows(koras, `Ready? ${words}`);

    await miras.seeAfter(() => koras.type("textarea", "Yes"), "typing…");
    await koras.page.keyboard.press("Enter");
    await shows(miras, "Yes");
    await until(async () => (await kora.main.invoke("message_inbox")).items[0].unread === 0, "the chat to be read");
});

test("markup and endless words stay text", async () => {
    for (const text of ['<img src=x onerror="document.title=1"><b>{{ 1 + 1 }}</b>', "W".repeat(1000)]) {
        await write(miras, text);
        await shows(koras, text);
    }
    const harm = () => {
        const log = document.querySelector("[role=log]");
        return [log.querySelectorAll(".bubble img, .bubble b").length, log.scrollWidth - log.clientWidth];
    };
    assert.deepEqual(await koras.evaluate(harm), [0, 0]);
});

test("a picture, a video and a file arrive as they were", async () => {
    for (const name of ["map.png", "clip.mp4", "notes.txt"]) {
        await miras.click(named("Attach files"));
        await choose(mira, "Choose files", at(name));
        await miras.page.waitForSelector(`[aria-busy=false] ${named(`Remove ${name}`)}`);
    }
    await write(miras, "Three things");
    await koras.page.waitForFunction(() => document.querySelector(".file-tile img")?.naturalWidth === 640);
    await koras.click(named("Show map.png"));
    await koras.page.waitForFunction(() => document.querySelector("dialog img")?.naturalWidth === 1280);
    await koras.page.keyboard.press("Escape");

    await koras.click("text=clip.mp4");
    await koras.page.waitForFunction(() => document.querySelector("dialog video")?.currentTime > 0);
    await koras.page.keyboard.press("Escape");
    await koras.seeAfter(() => koras.click(named("Save notes.txt")), "Saved to Downloads as notes.txt");
    execFileSync("cmp", [at("notes.txt"), at("kora", "Downloads", "notes.txt")]);
});

test("a small file that would become a huge picture stays a file with a name", async () => {
    const data = readFileSync(at("huge.png"));
    const file = await mira.main.invoke("chat_upload_bytes", { data: data.toString("base64") });
    await mira.main.invoke("message_send", { to: "kora", body: "", reference: "huge", files: [file.id] });
    await koras.page.waitForSelector(named(`Save ${file.name}`));
});

test("an odd name stays a name, and a spoilt file is not saved", async () => {
    writeFileSync(at(oddName), content);
    const file = await mira.main.invoke("chat_upload", { token: await mira.pick(at(oddName)) });
    await mira.main.invoke("message_send", { to: "kora", body: "", reference: "odd", files: [file.id] });
    service.peer.script({ on: "GET A/app/messages/files/{id}", body: randomBytes(content.length + 16) });
    await koras.seeAfter(() => koras.click(named(`Save ${oddName}`)), "That file could not be opened");
    assert.deepEqual(readdirSync(at("kora", "Downloads")), ["notes.txt"]);
    assert.equal(await koras.evaluate(() => [...document.querySelectorAll(".file-tile bdi")].at(-1).textContent), oddName);
});

test("what was typed while the service was away is sent again and stands there once", async () => {
    service.peer.script({ on: "POST A/app/messages", status: 503 });
    await write(miras, "Still there?");
    await miras.see("Not sent.");
    await miras.click("text=Send again");
    await shows(koras, "Still there?");
    await miras.page.waitForFunction(() => !document.querySelector(".pending, .not-sent"));
    for (const chat of [miras, koras]) assert.equal((await bubbles(chat)).filter((text) => text === "Still there?").length, 1);
});

test("what is half written waits in its chat until it is sent, also in another window", async () => {
    await miras.type("textarea", `Half a thought ${words}`);
    await miras.click(named("Close")).catch(() => {}); // the window goes with the button
    await until(async () => !(await mira.windows()).includes("chat-kora"), "the chat to close");
    const text = (chat) => chat.evaluate(() => document.querySelector("textarea").value);
    miras = await mira.chatWith("kora");
    await until(async () => (await text(miras)) === `Half a thought ${words}`, "the half-written message");
    await miras.page.keyboard.sendCharacter(" and the rest");
    await miras.page.keyboard.press("Enter");
    await shows(koras, `Half a thought ${words} and the rest`);
    await miras.page.reload();
    await shows(miras, `Half a thought ${words} and the rest`);
    assert.equal(await text(miras), "");
});

test("an open chat takes messages again once the other follows back", async () => {
    const follow = (on) => kora.main.invoke("person_follow", { username: "mira", on });
    await follow(false);
    await miras.page.reload();
    await miras.see("You can write to each other once you both follow each other.");
    await follow(true);
    await write(koras, "Sorry, wrong button");
    await write(miras, "No harm done");
    await shows(koras, "No harm done");
});

test("a click in a closed chat opens it where nothing else tells of friends", async () => {
    const follow = (on) => kora.main.invoke("person_follow", { username: "mira", on });
    const hearOfFriends = (on) => mira.main.invoke("settings_set", { settings: { friendToasts: on, sharePresence: on } });
    await hearOfFriends(false);
    await follow(false);
    const asked = () => service.peer.requests("GET A/app/messages/with/{name}").filter(({ by }) => by === "mira").length;
    const before = asked();
    await miras.page.reload();
    await miras.see("You can write to each other once you both follow each other.");
    // A chat that was just read asks once more by itself.
    await until(() => asked() >= before + 2, "the chat to have been read");
    await follow(true);
    await until(async () => {
        await miras.page.click(".closed").catch(() => {}); // it goes with the click
        return miras.page.$("textarea");
    }, "the chat to open");
    await hearOfFriends(true);
});

test("the Servers page writes in a channel, sends a file there and answers a request", async () => {
    const openChannel = async ({ main }) => {
        await main.invoke("module_install", { id: "community" });
        const [server] = await main.invoke("module_api", { module: "community", method: "GET", path: "/app/community/servers" });
        await main.invoke("community_open", { server: server.id, channel: server.channels[0].id });
        await main.see("Nothing here yet");
    };
    await openChannel(mira);
    await openChannel(kora);
    await write(mira.main, `Ahoy ${words}`, ".community-write input");
    await kora.main.see(`Ahoy ${words}`);
    await mira.main.click(named("Send files"));
    await choose(mira, "Choose files", at("map.png"));
    await kora.main.page.waitForFunction(() => document.querySelector(".community-file img")?.naturalWidth === 1280);

    await mira.main.click("text=Wants to write to you");
    await mira.main.see("You can write to each other once you both follow each other.");
    await mira.main.click(".community-request .primary");
    await write(mira.main, "Welcome");
    await until(async () => (await mira.main.invoke("messages_with", { username: stranger })).items.at(-1).body === "Welcome");
});

test("a sealed video seeks without being fetched whole, and a download that hangs stops nothing else", async () => {
    const { id } = await mira.main.invoke("chat_upload", { token: await mira.pick(at("long.mp4")) });
    const downloads = () => service.peer.requests(`GET A/app/community/files/${id}`);
    const seekTo = (id, time) =>
        new Promise((resolve, reject) => {
            const video = Object.assign(document.createElement("video"), { preload: "metadata", src: __pexlo.fileUrl(id) });
            video.onloadedmetadata = () => (video.currentTime = time);
            video.onseeked = () => resolve(video.currentTime);
            video.onerror = () => reject(new Error(video.error.message));
        });
    assert.equal(await mira.main.evaluate(seekTo, id, 550), 550);
    const sizes = downloads().map(({ headers }) => headers.range.match(/\d+/g).reduce((from, to) => to - from));
    assert.ok(sizes.reduce((sum, size) => sum + size) < statSync(at("long.mp4")).size / 2, String(sizes));

    const asked = downloads().length;
    service.peer.script({ on: "GET A/app/community/files/{id}", delay: 600_000 });
    await mira.main.evaluate((id) => void (new Image().src = `${__pexlo.fileUrl(id)}?again`), id);
    await until(() => downloads().length > asked, "the download");
    await write(miras, "While it hangs");
    await shows(koras, "While it hangs");
});

test("the phone starts and closes a game, and Discord shows it meanwhile", async (t) => {
    let heard = "";
    const frame = (value) => Buffer.concat([Buffer.from(new Uint32Array([1, value.length]).buffer), Buffer.from(value)]);
    const discord = createServer((socket) =>
        socket
            .on("error", () => {})
            .on("data", (bytes) => {
                heard += bytes;
                socket.write(frame(bytes[0] === 0 ? '{"evt":"READY"}' : '{"cmd":"SET_ACTIVITY"}'));
            }),
    ).listen(at("mira", "runtime", "discord-ipc-0"));
    t.after(() => discord.close());
    await mira.main.invoke("settings_set", { settings: { phoneRemote: true, discordPresence: true } });

    const device = service.peer.requests("POST A/app/messages")[0].device;
    const ask = async (action, more = { recoveryKey }) => {
        service.peer.push({ type: "remote", to: "mira", device, action, slug: "glimmerhaul", ...more });
        return (await service.peer.request("POST A/app/remote/result")).body.outcome;
    };
    const playing = async () => (await mira.main.invoke("app_state")).playing?.name;
    assert.equal(await ask("play", {}), "signature");
    assert.equal(await ask("play"), "started");
    await until(async () => (await playing()) === "Glimmerhaul", "the game");
    await until(() => heard.includes('"client_id":"42"') && heard.includes("Playing Glimmerhaul"), "Discord to show it");
    assert.equal(await ask("stop"), "closed");
    await until(() => heard.includes('"activity":null'), "Discord to show nothing");
});

// Late, for the first PC then shows a dialog that asks whether to hand over the keys.
test("a second PC reads both sides once it has the recovery key", async () => {
    const second = await signIn("mira", "second");
    const chat = await second.chatWith("kora");
    await chat.see("this PC does not have your keys yet");
    await second.main.invoke("e2e_restore", { key: recoveryKey });
    await shows(chat, `Ready? ${words}`);
    await shows(chat, "Yes");
});

test("no word and no file's content is at the service, nor on a PC outside its downloads", async () => {
    await miras.type("textarea", `Never sent ${words}`);
    await miras.page.waitForFunction(() => localStorage.getItem("pexlo.draft.chat.kora"));
    await Promise.all(running.splice(0).map((pexlo) => pexlo.stop()));
    const sent = JSON.stringify(service.peer.requests());
    await service.stop();
    service = null;
    for (const text of [words, content, "notes.txt"]) {
        assert.deepEqual(holding(text, at("service")), []);
        assert.ok(!sent.includes(text), text);
    }
    const homes = ["mira", "kora", "second"];
    assert.deepEqual(
        homes.flatMap((home) => holding(words, at(home))),
        [],
        "what the page keeps of a chat is sealed",
    );
    assert.deepEqual(
        homes.flatMap((home) => holding(content, at(home))),
        [at("kora", "Downloads", "notes.txt")],
    );
});
