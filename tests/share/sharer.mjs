// A Pexlo whose main window shares without a call, and keeps what comes on the two channels.

import assert from "node:assert/strict";

import { startService } from "../../service/service.mjs";
import { start } from "../driver.mjs";
import { within } from "../waiting.mjs";

export async function startSharer(desk, options) {
    const service = await startService();
    const pexlo = await start({ desk, service, pc: desk.folder, ...options });
    const main = await pexlo.window("main");
    const stop = () => pexlo.stop().finally(() => service.stop());
    try {
        await pexlo.signIn("mira");
        await assert.rejects(main.invoke("share_sources"), (text) => text === "rejected:404");
        await main.invoke("module_install", { id: "community" });
    } catch (failure) {
        await stop();
        throw failure;
    }

    // What has come since the last time, once it is enough.
    const take = async (kind, count) =>
        (
            await within(
                main.evaluate((...wanted) => sharing.take(...wanted), kind, count),
                kind,
            )
        ).map(({ at, bytes }) => ({
            at,
            bytes: Buffer.from(bytes, "base64"),
        }));
    return {
        pexlo,
        main,
        stop,
        async start(args, how = {}) {
            const [answer, refusal] = await main.evaluate(startInPage, args, how);
            if (refusal) throw refusal;
            return answer;
        },
        /** JPEG files or NV12, each with the time at which the page had it. */
        pictures: (count) => take("pictures", count),
        /** The left channel of at least so many frames. */
        async sound(frames) {
            const pieces = [];
            while (Buffer.concat(pieces).length < frames * 4) pieces.push(...(await take("sound", 10)).map(({ bytes }) => bytes));
            const pcm = Buffer.concat(pieces);
            return Array.from({ length: pcm.length / 4 }, (_, i) => pcm.readInt16LE(i * 4));
        },
    };
}

function startInPage(args, { stopAtOnce }) {
    const base64 = (bytes) =>
        new Promise((resolve) => {
            const reader = Object.assign(new FileReader(), { onload: () => resolve(reader.result.split(",")[1]) });
            reader.readAsDataURL(new Blob([bytes]));
        });
    const kept = { pictures: [], sound: [] };
    globalThis.sharing = {
        async take(kind, count) {
            while (kept[kind].length < count) await new Promise((resolve) => setTimeout(resolve, 20));
            const text = async ({ at, bytes }) => ({ at, bytes: kind === "sound" ? bytes : await base64(bytes) });
            return Promise.all(kept[kind].splice(0).slice(-count).map(text));
        },
    };
    const keep = (bytes) => (kept.pictures = [...kept.pictures.slice(-49), { at: Date.now(), bytes }]);

    let slots;
    let fetching = false;
    const frames = pexloNative.channel((message) => {
        if (typeof message === "string") return (slots = JSON.parse(message));
        const view = new DataView(message);
        if (view.getUint16(0) === 0xffd8) return keep(message);
        if (fetching || view.getUint8(3) !== "1".charCodeAt(0)) return;
        fetching = true;
        const request = Object.assign(new XMLHttpRequest(), { responseType: "arraybuffer" });
        request.open("GET", slots.address + view.getUint32(4, true));
        request.onloadend = () => {
            fetching = false;
            const isNoticed = request.response && new DataView(request.response).getUint32(0, true) === view.getUint32(8, true);
            if (isNoticed) keep(new Uint8Array(request.response, slots.header));
        };
        request.send();
    });
    const sound = pexloNative.channel((message) => kept.sound.push({ bytes: JSON.parse(message) }));
    const starting = pexloNative.invoke("share_start", { quality: "hd30", withSound: false, ...args, frames, sound });
    if (stopAtOnce) pexloNative.invoke("share_stop");
    return starting.then(
        (answer) => [answer],
        (refusal) => [null, refusal],
    );
}
