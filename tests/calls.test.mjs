// Two people call each other. What they hear is recorded at their speakers.

import assert from "node:assert/strict";
import { after, before, test } from "node:test";

import { startService } from "../service/service.mjs";
import { connect, plainVoice, press, seat } from "./callers.mjs";
import { until } from "./driver.mjs";

const [RING, RINGBACK, MIRAS, KORAS, KITCHEN] = [460, 425, 1500, 2500, 3500];
let service, mira, kora;
let recordsSeen = 0;
const microphone = "master=room.monitor source_name=microphone source_properties=device.description=Microphone";

before(async () => {
    service = await startService();
    [mira, kora] = await Promise.all([seat(service, "mira"), seat(service, "kora")]);
    mira.hum(MIRAS);
    kora.hum(KORAS);
});
after(async () => {
    await Promise.all([mira?.leave(), kora?.leave()]);
    await service?.stop();
});

async function recordsAfterwards() {
    await mira.isLeftInPeace();
    await kora.isLeftInPeace();
    const records = service.peer.requests("POST A/app/calls/record").slice(recordsSeen);
    recordsSeen += records.length;
    return records.map(({ by, body }) => `${by} ${body.outcome}`);
}

const isRecordedFrom = (person, source) => isUsed(person, "sources", source, "source-outputs");
const isPlayedTo = (person, sink) => isUsed(person, "sinks", sink, "sink-inputs");
async function isUsed({ desk }, devices, name, streams) {
    const list = (what) => desk.run("pactl", ["list", "short", what]);
    const [, index] = (await list(devices)).match(new RegExp(`^(\\d+)\t${name}\t`, "m"));
    return new RegExp(`^\\d+\t${index}\t`, "m").test(await list(streams));
}

const sent = (kind) => service.peer.requests("POST A/app/calls/signal").filter(({ body }) => body.kind === kind);

test("it rings, they hear each other, and mute, gate and push-to-talk silence a voice", async () => {
    await mira.setVoice({ ...plainVoice, gate: "off" }); // hers comes into the call later
    await mira.call(kora);
    await Promise.all([kora.hears(RING), mira.hears(RINGBACK)]);
    // The call's window waits unseen, and does not listen to the room.
    const waiting = await kora.windowWith(mira);
    await waiting.page.waitForSelector("[data-phase=ringing]", { timeout: 0 });
    assert.equal(await waiting.evaluate("document.hidden"), true);
    assert.doesNotMatch(await kora.desk.run("pactl", ["list", "source-outputs"]), /application\.process\.id/);
    await kora.answer();
    await until(() => waiting.evaluate("!document.hidden && document.hasFocus()"), "the call's window in front");
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS)]);
    await Promise.all([kora.hearsNo(RING), mira.hearsNo(RINGBACK)]);
    assert.equal(JSON.parse(sent("offer")[0].body.payload).e, 1, "the offer is signed");

    const [hers, theirs] = [await mira.windowWith(kora), await kora.windowWith(mira)];
    const rings = (count) =>
        until(
            async () =>
                (await hers.page.$$(".speaking")).length === count && (await theirs.page.$$(".speaking")).length === count,
        );
    await rings(2);
    await press(hers, "Mute");
    await kora.hearsNo(MIRAS);
    await theirs.page.waitForSelector("[aria-label=Muted]");
    await press(hers, "Unmute");
    await kora.hears(MIRAS);

    await mira.setVoice({ ...plainVoice, gateDb: -5 });
    await kora.hearsNo(MIRAS);
    await rings(1);
    await mira.setVoice({ ...plainVoice, gate: "off" });
    await kora.hears(MIRAS);

    await mira.main.invoke("keybinds_set", { bindings: [{ action: "ptt", key: "V" }] });
    // A gate that is closed for a while takes the hum for the room's noise.
    await mira.setVoice({ ...plainVoice, gate: "off", pushToTalk: true });
    await kora.hearsNo(MIRAS);
    await mira.desk.run("xdotool", ["keydown", "v"]);
    await kora.hears(MIRAS);
    await mira.desk.run("xdotool", ["keyup", "v"]);
    await kora.hearsNo(MIRAS);
    await mira.setVoice(plainVoice);
});

test("whoever chose no microphone is told when the last one is pulled out, and heard once it is back", async () => {
    const window = await mira.windowWith(kora);
    await mira.desk.run("pactl", ["unload-module", "module-remap-source"]);
    await window.see("nobody hears you");
    await mira.desk.run("pactl", ["load-module", "module-remap-source", ...microphone.split(" ")]);
    await kora.hears(MIRAS);
    await until(() => window.evaluate(() => !document.body.innerText.includes("nobody hears you")));
});

test("what the speakers play is never taken for a microphone", async () => {
    const pactl = (line) => mira.desk.run("pactl", line.split(" "));
    await pactl("set-default-source speakers.monitor");
    await until(() => isRecordedFrom(mira, "microphone"), "the microphone");
    await Promise.all([kora.hears(MIRAS), kora.hearsNo(KORAS)]);

    const window = await mira.windowWith(kora);
    await pactl("unload-module module-remap-source");
    await window.see("nobody hears you");
    await kora.hearsNo(KORAS);
    await pactl(`load-module module-remap-source ${microphone}`);
    await pactl("set-default-source speakers.monitor");
    await kora.hears(MIRAS);

    await pactl("set-default-source room.monitor"); // which the engine does not open
    await window.see("nobody hears you");
    await pactl("set-default-source microphone");
    await kora.hears(MIRAS);
});

test("another microphone that is chosen during the call is heard in it", async () => {
    const pactl = (line) => mira.desk.run("pactl", line.split(" "));
    await pactl("load-module module-null-sink sink_name=kitchen");
    await pactl(
        "load-module module-remap-source master=kitchen.monitor source_name=boom source_properties=device.description=Boom",
    );
    mira.hum(KITCHEN, "kitchen");
    await mira.setVoice({ ...plainVoice, inputDevice: "Boom" });
    await Promise.all([kora.hears(KITCHEN), kora.hearsNo(MIRAS)]);
    await mira.setVoice(plainVoice);
    await Promise.all([kora.hears(MIRAS), kora.hearsNo(KITCHEN)]);
});

test("a microphone that goes the moment it is opened is heard again once it is back", async () => {
    const { page } = await mira.windowWith(kora);
    const pactl = (...args) => mira.desk.run("pactl", args);
    const plugIn = () =>
        pactl(
            "load-module",
            "module-remap-source",
            "master=kitchen.monitor",
            "source_name=stand",
            "source_properties=device.description=Stand",
        );
    let stand = await plugIn();
    await mira.setVoice({ ...plainVoice, inputDevice: "Stand" });
    await kora.hears(KITCHEN);
    await page.exposeFunction("pullOut", async () => {
        if (stand) await pactl("unload-module", stand.trim());
        stand = null;
    });
    await page.evaluate(() => {
        const devices = navigator.mediaDevices;
        const open = devices.getUserMedia.bind(devices);
        devices.getUserMedia = (wanted) => pullOut().then(() => open(wanted));
    });
    await mira.setVoice({ ...plainVoice, inputDevice: "Stand", autoGain: true }); // has it opened anew
    await Promise.all([kora.hears(MIRAS), kora.hearsNo(KITCHEN)]);
    await plugIn();
    await Promise.all([kora.hears(KITCHEN), kora.hearsNo(MIRAS)]);
    await mira.setVoice(plainVoice);
    await kora.hears(MIRAS);
});

test("the chosen microphone and speakers stay the call's while others are plugged in, and after a loose contact", async () => {
    const pactl = (line) => mira.desk.run("pactl", line.split(" "));
    const plugIn = () => pactl("load-module module-null-sink sink_name=headset sink_properties=device.description=Headset");
    const headset = await plugIn();
    await mira.setVoice({ ...plainVoice, inputDevice: "Microphone", outputDevice: "Headset" });
    await until(() => isPlayedTo(mira, "headset"), "the chosen speakers");

    await pactl("load-module module-switch-on-connect ignore_virtual=no");
    await pactl(
        "load-module module-remap-source master=kitchen.monitor source_name=pad source_properties=device.description=Pad",
    );
    assert.equal((await pactl("get-default-source")).trim(), "pad");
    await until(() => isRecordedFrom(mira, "microphone"), "the chosen microphone");
    await Promise.all([kora.hears(MIRAS), kora.hearsNo(KITCHEN)]);
    await pactl("unload-module module-switch-on-connect");
    await pactl("set-default-source microphone");

    await pactl(`unload-module ${headset.trim()}`);
    await mira.hears(KORAS);
    await plugIn();
    await until(() => isPlayedTo(mira, "headset"), "the chosen speakers again");
    await mira.hearsNo(KORAS);
    await mira.setVoice(plainVoice);
    await mira.hears(KORAS);
});

test("forged, foreign and senseless signals leave the call alone", async () => {
    const window = await mira.windowWith(kora);
    const { callId, payload } = sent("answer")[0].body;
    await window.evaluate(() => {
        globalThis.kinds = [];
        pexloNative.listen("call:signal", ({ kind }) => kinds.push(kind));
    });
    const push = (signal) => service.peer.push({ type: "signal", from: "kora", to: "mira", callId, ...signal });
    push({ kind: "offer", payload: JSON.stringify({ ...JSON.parse(payload), p: '{"type":"offer","sdp":"v=0"}' }) });
    push({ kind: "hangup", from: "oskar" });
    push({ kind: "hangup", callId: "another-call" });
    push({ kind: "candidate", payload: "{" });
    push({ kind: "state", payload: '{"muted":true}' });
    await window.page.waitForSelector("[aria-label=Muted]");
    assert.deepEqual(await window.evaluate("kinds"), ["hangup", "candidate", "state"]);
    await window.see("Voice Connected");
    await mira.hears(KORAS);
});

test("after hanging up, calling back works at once", async () => {
    const ending = await kora.windowWith(mira);
    // The moment for which the window stays after a call lasts until she has called, however busy the machine is.
    await ending.evaluate(() => {
        const real = setTimeout;
        globalThis.setTimeout = (work, time, ...more) => {
            if (time !== 2200) return real(work, time, ...more);
            const held = setInterval(() => globalThis.calledBack && (clearInterval(held), work()), 20);
            return held;
        };
    });
    await ending.seeAfter(() => press(ending, "Hang up"), "Call ended");
    const [hers] = await connect(kora, mira);
    await hers.evaluate("globalThis.calledBack = true");
    await mira.hears(KORAS);
    await hers.see("Voice Connected");
    await hers.invoke("window_control", { action: "close" }).catch(() => {});
    assert.deepEqual(await recordsAfterwards(), ["mira ended", "kora ended"]);
});

test("speakers that lose contact between two calls are taken up again in the second", async () => {
    const pactl = (line) => mira.desk.run("pactl", line.split(" "));
    const plugIn = () => pactl("load-module module-null-sink sink_name=buds sink_properties=device.description=Buds");
    const buds = await plugIn();
    await mira.setVoice({ ...plainVoice, outputDevice: "Buds" });
    const [first] = await connect(mira, kora);
    await until(() => isPlayedTo(mira, "buds"), "the chosen speakers");
    // The page looks what is left once an event tells of a change, and looks before this does.
    const noticed = first
        .evaluate(
            () =>
                new Promise((resolve) =>
                    navigator.mediaDevices.addEventListener("devicechange", async () => {
                        const left = await navigator.mediaDevices.enumerateDevices();
                        if (!left.some(({ label }) => label === "Buds")) resolve();
                    }),
                ),
        )
        .catch(() => {}); // the window may have closed by then
    await press(first, "Hang up");
    await pactl(`unload-module ${buds.trim()}`);
    await noticed;
    await plugIn();
    const [second] = await connect(mira, kora);
    await until(() => isPlayedTo(mira, "buds"), "the chosen speakers again");
    await mira.setVoice(plainVoice);
    await press(second, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended", "mira ended"]);
});

test("a declined call leaves one record", async () => {
    await mira.call(kora);
    await kora.answer("Decline");
    assert.deepEqual(await recordsAfterwards(), ["kora declined"]);
});

test("a call that is given up leaves one record, and its invitation does not ring again", async () => {
    await mira.call(kora);
    await kora.pexlo.window("call-toast");
    await press(await mira.windowWith(kora), "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira missed"]);
    await kora.call(mira);
    await mira.answer("Decline");
    assert.deepEqual(await recordsAfterwards(), ["mira declined"]);
});

test("whoever is being called is busy for the next one", async () => {
    const { callId } = service.peer.push({ type: "signal", from: "oskar", to: "kora", kind: "invite" });
    await kora.pexlo.window("call-toast");
    await mira.call(kora);
    await until(() => sent("busy").length, "the answer");
    service.peer.push({ type: "signal", from: "oskar", to: "kora", kind: "cancel", callId });
    assert.deepEqual(await recordsAfterwards(), ["mira missed"]);
});

test("the suppressor takes a steady hum out of the microphone", async () => {
    await mira.setVoice({ ...plainVoice, gate: "off" });
    const [window] = await connect(mira, kora);
    await kora.hears(MIRAS);
    const captures = () => mira.desk.run("pactl", ["list", "short", "source-outputs"]);
    const before = await captures();
    await mira.setVoice({ ...plainVoice, gate: "off", noise: "strong" });
    // For longer than it takes to find a suppressor dead; the engine's own would then get a new capture.
    for (let i = 0; i < 7; i++) await kora.hearsMostlyNo(MIRAS);
    assert.equal(await captures(), before);
    await mira.setVoice({ ...plainVoice, gate: "off" });
    await kora.hears(MIRAS);
    await press(window, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended"]);
});

test("the microphone and the speakers that were chosen in the settings are those of a call", async () => {
    const pactl = (line) => kora.desk.run("pactl", line.split(" "));
    await pactl("load-module module-null-sink sink_name=headset sink_properties=device.description=Headset");
    const plugIn = () =>
        pactl("load-module module-remap-source master=room.monitor source_name=boom source_properties=device.description=Boom");
    await plugIn();
    await kora.main.page.reload(); // a page takes in the voice settings that it wrote itself only at its start
    await kora.main.page.waitForFunction(() => globalThis.__pexlo);
    await kora.main.evaluate(() => __pexlo.openSettings("voice"));
    for (const [menu, device] of Object.entries({ Microphone: "Boom", Speakers: "Headset" })) {
        // A menu lists what was known when it opened, and the page may still be looking for devices.
        await until(async () => {
            await kora.main.click(`.select[aria-label^=${menu}]`);
            const entry = await kora.main.page.$(`[role=menu] ::-p-text(${device})`);
            await (entry ? entry.evaluate((entry) => entry.click()) : kora.main.page.keyboard.press("Escape"));
            return kora.main.page.$(`.select[aria-label="${menu}: ${device}"]`);
        }, `${device} in the menu`);
    }
    const [window] = await connect(mira, kora);
    await until(() => isRecordedFrom(kora, "boom"), "the chosen microphone");
    await until(() => isPlayedTo(kora, "headset"), "the chosen speakers");

    await pactl("unload-module module-remap-source"); // and with it the system's own
    const hers = await kora.windowWith(mira);
    await hers.see("nobody hears you");
    await plugIn();
    await until(() => isRecordedFrom(kora, "boom"), "the chosen microphone again");
    await until(() => hers.evaluate(() => !document.body.innerText.includes("nobody hears you")));
    await press(window, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended"]);
});

test("whoever tries the microphone while in a voice channel hears herself once", async () => {
    const { page } = kora.main;
    await kora.setVoice(plainVoice);
    await page.reload();
    await page.waitForFunction(() => globalThis.__pexlo);
    await kora.main.evaluate(async () => {
        globalThis.played = [];
        globalThis.Audio = class extends Audio {
            constructor() {
                super();
                played.push(this);
            }
        };
        globalThis.channel = await __pexlo.voiceAudio.openMic();
        __pexlo.openSettings("voice");
    });
    const hearsHerself = async (times) => {
        await page.waitForFunction((times) => played.filter(({ srcObject }) => srcObject).length === times, {}, times);
        await (times ? kora.hears(KORAS) : kora.hearsNo(KORAS));
    };
    await kora.main.click("text=Listen");
    await kora.main.see("Stop");
    await kora.main.click("[aria-label='Hear myself']");
    await hearsHerself(1);
    await kora.main.click("text=Stop");
    await kora.main.see("Listen");
    await hearsHerself(1);
    await kora.main.click("[aria-label='Hear myself']");
    await hearsHerself(0);
    await kora.main.evaluate(() => channel.close());
});

test("a call finds the microphone again after the sound server was restarted, also while the last call ran", async () => {
    const restart = async () => {
        await mira.desk.restartSound();
        mira.hum(MIRAS);
    };
    await restart();
    const [window] = await connect(mira, kora);
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS)]);
    await restart();
    await press(window, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended"]);
    const [next] = await connect(mira, kora);
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS)]);
    await press(next, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended"]);

    // What plays has found the new server. What listens has not.
    await restart();
    await mira.main.evaluate((silence) => (globalThis.clip = new Audio(silence)).play(), silenceOf(60));
    const [last] = await connect(mira, kora);
    await Promise.all([kora.hears(MIRAS), mira.hears(KORAS)]);
    await press(last, "Hang up");
    assert.deepEqual(await recordsAfterwards(), ["mira ended"]);
    await mira.main.evaluate("clip.pause()");
});

function silenceOf(seconds) {
    const rate = 8000;
    const wav = Buffer.alloc(44 + seconds * rate, 128);
    ["RIFF", wav.length - 8, "WAVE", "fmt ", 16, 0x10001, rate, rate, 0x80001, "data", seconds * rate].forEach((word, i) =>
        typeof word === "string" ? wav.write(word, 4 * i) : wav.writeUInt32LE(word, 4 * i),
    );
    return `data:audio/wav;base64,${wav.toString("base64")}`;
}

test("without the service, a microphone or a sound server the window says so", async () => {
    async function problem(text) {
        await mira.call(kora);
        const window = await mira.windowWith(kora);
        await window.see(text);
        await press(window, "Close");
        await until(async () => !(await mira.pexlo.windows()).includes("call-kora"), "the window to close");
    }
    service.peer.script({ on: "POST A/app/calls/signal", cut: true, times: 4 });
    await problem("Pexlo could not be reached.");
    await mira.desk.run("pactl", ["unload-module", "module-remap-source"]);
    await problem("No microphone was found.");
    await mira.desk.run("sh", ["-c", 'kill "$(cat "$XDG_RUNTIME_DIR/pulse/pid")"']);
    await problem("microphone");
    service.peer.push({ type: "signal", from: "oskar", to: "mira", kind: "invite" });
    await mira.answer("Decline");
    await until(() => sent("decline").some(({ body }) => body.to === "oskar"), "the answer");
});
