// What a call costs beside two bare connections of the same engine, and how quickly a key reaches its page.
import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";

import { startService } from "../../service/service.mjs";
import { connect, plainVoice, seat } from "../callers.mjs";
import { start, until } from "../driver.mjs";
import { memoryOf, processorTime } from "../usage.mjs";

export const needs = ["bare_window"];

const HUM = 1500;

const median = (values) => values.sort((a, b) => a - b)[values.length >> 1];
const now = () => performance.timeOrigin + performance.now();
const beside = (name, value, unit, factor, yardstick, what) => ({
    name: `calls: ${name}`,
    value,
    unit,
    limit: `${(factor * yardstick).toFixed(1)} ${unit}`,
    note: `${(value / yardstick).toFixed(2)} times ${what}`,
});

export async function measure() {
    const service = await startService();
    const people = await Promise.all([seat(service, "mira"), seat(service, "kora")]);
    const bare = [];
    try {
        for (const person of people) person.hum(HUM);
        const key = await keyRow(people[0]);
        for (const { desk } of people) bare.push(await start({ desk, program: process.env.PEXLO_BARE_WINDOW }));
        return [key, ...(await answerRows(...people, bare[1])), ...(await processorRows(...people, bare))];
    } finally {
        await Promise.all(bare.map((program) => program.kill()));
        await Promise.all(people.map((person) => person.leave()));
        await service.stop();
    }
}

async function hangUp(mira, kora) {
    for (const window of [await kora.windowWith(mira), await mira.windowWith(kora)])
        await window.invoke("window_control", { action: "close" }).catch(() => {});
    await Promise.all([mira.isLeftInPeace(), kora.isLeftInPeace()]);
}

// The pages tell the times: the driver learns of things later than they happen.
async function answerRows(mira, kora, bare) {
    const [answers, bareAnswers, memory] = [[], [], []];
    for (let call = 0; call < 20; call++) {
        await mira.call(kora);
        const [calling, toast] = [await mira.windowWith(kora), await kora.pexlo.window("call-toast")];
        await toast.see("Answer");
        const connected = calling.evaluate(whenConnected);
        const pressed = now();
        await toast.evaluate(() => void setTimeout(() => document.querySelector("button.primary").click()));
        answers.push((await connected) - pressed);
        await hangUp(mira, kora);
        memory.push(memoryOf(kora.pexlo.pid));
        if (call % 4) continue;
        const { window, opening } = await openBareWindow(bare);
        bareAnswers.push(opening + (await window.evaluate(connectTwo)));
        await window.page.close();
    }
    const what = "a bare window and two connections";
    return [
        beside("from Answer to connected", median(answers), "ms", 2, median(bareAnswers), what),
        beside("memory after twenty calls", memory.at(-1), "MB", 1.1, memory[0], "that after the first"),
    ];
}

// Like the call, the yardstick is two programs, each with a microphone and speakers of its own.
async function processorRows(mira, kora, bare) {
    async function busy(programs) {
        await wait(2000);
        const used = () => programs.reduce((sum, { pid }) => sum + processorTime(pid), 0);
        const before = used();
        await wait(4000);
        return (used() - before) / 4;
    }
    const own = [mira.pexlo, kora.pexlo];
    const setVoices = (voice) => Promise.all([mira.setVoice(voice), kora.setVoice(voice)]);

    const [plain, suppressors, yardstick] = [[], [], []];
    for (let round = 0; round < 3; round++) {
        // An open gate, so that all of the hum is encoded and played, as in the yardstick.
        await setVoices({ ...plainVoice, gate: "off" });
        await connect(mira, kora);
        plain.push(await busy(own));
        await setVoices({ ...plainVoice, gate: "off", noise: "strong" });
        suppressors.push((await busy(own)) - plain.at(-1));
        await hangUp(mira, kora);

        const [one, other] = [(await openBareWindow(bare[0])).window, (await openBareWindow(bare[1])).window];
        await one.evaluate(describe, await other.evaluate(describe, await one.evaluate(describe)));
        await Promise.all([mira.hears(HUM), kora.hears(HUM)]);
        yardstick.push(await busy(bare));
        await Promise.all([one.page.close(), other.page.close()]);
    }
    return [
        beside("processor time of both sides", median(plain), "ms a second", 1.5, median(yardstick), "two bare connections"),
        { name: "calls: both sides' suppressors beside it", value: median(suppressors), unit: "ms a second" },
    ];
}

// In an engine that runs already, as Pexlo's does when a call comes.
async function openBareWindow(bare) {
    const first = await bare.window(await until(async () => (await bare.windows()).find((label) => label.startsWith("data:"))));
    const asked = now();
    await first.evaluate(() => (document.title = `open ${Math.random()}`));
    const window = await bare.window("http://localhost/");
    const painted = await until(() =>
        window.evaluate(() => performance.timeOrigin + performance.getEntriesByName("first-contentful-paint")[0]?.startTime),
    );
    return { window, opening: painted - asked };
}

// In the page of a call.
function whenConnected() {
    return new Promise((resolve) => {
        const look = () =>
            document.querySelector("[data-phase=connected]") && resolve(performance.timeOrigin + performance.now());
        new MutationObserver(look).observe(document.body, { subtree: true, attributes: true });
    });
}

// In a bare page: its connection sends the microphone and plays what it gets. Takes the other side's description, gives its own.
async function describe(theirs) {
    if (theirs?.type === "answer") return side.setRemoteDescription(theirs);
    const audio = { echoCancellation: false, autoGainControl: false, noiseSuppression: false, channelCount: 1 };
    const microphone = await navigator.mediaDevices.getUserMedia({ audio });
    globalThis.side = new RTCPeerConnection();
    side.addTrack(microphone.getTracks()[0], microphone);
    side.ontrack = ({ streams }) => (side.audio = Object.assign(new Audio(), { srcObject: streams[0], autoplay: true }));
    if (theirs) await side.setRemoteDescription(theirs);
    const gathered = new Promise((done) => (side.onicecandidate = done));
    await side.setLocalDescription();
    await gathered;
    return side.localDescription.toJSON();
}

// In a bare page: how long it takes to open the microphone and to join two connections that send it.
async function connectTwo() {
    const begun = performance.now();
    const audio = { echoCancellation: false, autoGainControl: false, noiseSuppression: false, channelCount: 1 };
    const microphone = await navigator.mediaDevices.getUserMedia({ audio });
    const [one, other] = [new RTCPeerConnection(), new RTCPeerConnection()];
    for (const side of [one, other]) {
        side.addTrack(microphone.getTracks()[0], microphone);
        side.onicecandidate = ({ candidate }) => (side === one ? other : one).addIceCandidate(candidate);
    }
    const connected = new Promise(
        (done) => (other.onconnectionstatechange = () => other.connectionState === "connected" && done()),
    );
    await one.setLocalDescription();
    await other.setRemoteDescription(one.localDescription);
    await other.setLocalDescription();
    await one.setRemoteDescription(other.localDescription);
    await connected;
    return performance.now() - begun;
}

// The same press reaches xev and the page.
async function keyRow({ desk, main }) {
    await main.invoke("keybinds_set", { bindings: [{ action: "ptt", key: "F8" }] });
    const xev = desk.spawn("stdbuf", ["-oL", "xev", "-event", "keyboard"], { stdio: ["ignore", "pipe", "ignore"] });
    xev.stdout.resume();
    await until(async () => /Event Tester/.test(await desk.run("xdotool", ["getactivewindow", "getwindowname"]).catch(() => "")));
    const keys = desk.spawn("xdotool", ["-"], { stdio: ["pipe", "ignore", "ignore"] });
    await main.evaluate(
        () => void pexloNative.listen("keybind", () => (globalThis.heardAt = performance.timeOrigin + performance.now())),
    );
    const [own, bare] = [[], []];
    for (let i = 0; i < 40; i++) {
        await wait(50);
        const seen = once(xev.stdout, "data").then(now);
        const pressed = now();
        keys.stdin.write(`${i % 2 ? "keyup" : "keydown"} --delay 0 F8\n`);
        bare.push((await seen) - pressed);
        await wait(30);
        own.push((await main.evaluate("globalThis.heardAt")) - pressed);
    }
    xev.kill();
    // An event is half of a call and its answer.
    const event = await main.evaluate(async () => {
        const begun = performance.now();
        for (let i = 0; i < 100; i++) await pexloNative.invoke("call_is_active", { username: "" });
        return (performance.now() - begun) / 200;
    });
    return beside("a key's way to the page", median(own), "ms", 2, median(bare) + event, "a bare X client's and one event");
}
