// What a call costs beside two bare connections of the same engine, and how quickly a key reaches its page.
import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";

import { startService } from "../../service/service.mjs";
import { connect, plainVoice, press, seat } from "../callers.mjs";
import { until } from "../driver.mjs";
import { memoryOf, processorTime } from "../usage.mjs";
import { timeToPaint } from "./window.mjs";

export const needs = ["bare_window"];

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
    try {
        for (const person of people) person.hum(1500);
        return [await keyRow(people[0]), ...(await callRows(...people))];
    } finally {
        await Promise.all(people.map((person) => person.leave()));
        await service.stop();
    }
}

async function callRows(mira, kora) {
    async function busy() {
        await wait(2000);
        const used = () => processorTime(mira.pexlo.pid) + processorTime(kora.pexlo.pid);
        const before = used();
        await wait(6000);
        return (used() - before) / 6;
    }
    async function hangUp(windows) {
        for (const window of windows) await window.invoke("window_control", { action: "close" }).catch(() => {});
        await Promise.all([mira.isLeftInPeace(), kora.isLeftInPeace()]);
    }

    const answers = [];
    const memory = [];
    for (let call = 0; call < 20; call++) {
        await mira.call(kora);
        const toast = await kora.pexlo.window("call-toast");
        await toast.see("Answer");
        const pressed = now();
        await press(toast, "Answer");
        const window = await kora.windowWith(mira);
        await window.see("Voice Connected");
        answers.push(now() - pressed);
        await hangUp([window, await mira.windowWith(kora)]);
        memory.push(memoryOf(kora.pexlo.pid));
    }

    const windows = await connect(mira, kora);
    const plain = await busy();
    for (const person of [mira, kora]) await person.setVoice({ ...plainVoice, noise: "strong", gate: "off" });
    const suppressed = await busy();
    await hangUp(windows);
    const bareConnecting = await mira.main.evaluate(connectBare);
    const bare = await busy();
    const bareWindow = await timeToPaint({ program: process.env.PEXLO_BARE_WINDOW });
    return [
        beside(
            "from Answer to connected",
            median(answers),
            "ms",
            2,
            bareWindow + bareConnecting,
            "a bare window and two connections",
        ),
        beside("processor time of both sides", plain, "ms a second", 1.5, bare, "two bare connections"),
        { name: "calls: both sides' suppressors beside it", value: suppressed - plain, unit: "ms a second" },
        beside("memory after twenty calls", memory.at(-1), "MB", 1.1, memory[0], "that after the first"),
    ];
}

// In a page: each of two connections sends the microphone and plays what it gets. Gives how long connecting took.
async function connectBare() {
    const begun = performance.now();
    const audio = { echoCancellation: false, autoGainControl: false, noiseSuppression: false };
    const microphone = await navigator.mediaDevices.getUserMedia({ audio });
    const [one, other] = (globalThis.bare = [new RTCPeerConnection(), new RTCPeerConnection()]);
    for (const side of [one, other]) {
        side.addTrack(microphone.getTracks()[0], microphone);
        side.onicecandidate = ({ candidate }) => (side === one ? other : one).addIceCandidate(candidate);
        side.ontrack = ({ streams }) => (side.audio = Object.assign(new Audio(), { srcObject: streams[0], autoplay: true }));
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
