// Large files and long conversations in the real program, each beside its plainest yardstick.

import { execFile, execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { appendFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";

import { startService } from "../../service/service.mjs";
import { startChatter } from "../chatters.mjs";
import { until } from "../waiting.mjs";

export const needs = ["social_bench"];

const build = process.env.PEXLO_BUILD ?? fileURLToPath(new URL("../../build", import.meta.url));
const MIB = 1 << 20;

export async function measure() {
    const folder = mkdtempSync(join(tmpdir(), "pexlo-chat-bench-"));
    const service = await startService();
    const mira = await startChatter(service, "mira", { pc: folder });
    try {
        return [...(await uploading(service, mira, folder)), await showing(mira, folder), await scrolling(service, mira)];
    } finally {
        await mira.stop();
        await service.stop();
        rmSync(folder, { recursive: true, force: true });
    }
}

const ratio = (name, value, yardstick, limit, unit = "ms") => ({
    name: `chat: ${name}`,
    value: value / yardstick,
    unit: "times",
    limit: `${limit} times`,
    note: `${Math.round(value)} ${unit} beside ${Math.round(yardstick)} ${unit}`,
});

// The best of each in three turns: the others measure what else the PC does.
async function best(...works) {
    const times = works.map(() => Infinity);
    for (let round = 0; round < 3; round++) {
        for (const [i, work] of works.entries()) {
            const began = performance.now();
            times[i] = Math.min(times[i], (await work(round).then(() => performance.now())) - began);
        }
    }
    return times;
}

async function uploading(service, mira, folder) {
    const file = join(folder, "large.zip");
    writeFileSync(file, randomBytes(100 * MIB).fill("PK", 0, 2));
    const token = await mira.pick(file);
    const curl = [
        ...["--silent", "--fail", "--cacert", service.ca, "--data-binary", `@${file}`],
        ...["-H", `Authorization: Bearer ${service.peer.signIn({ as: "kora" }).token}`],
        ...["-H", "Content-Type: application/octet-stream"],
        `${service.origin}/api/v1/desktop/app/messages/files?name=sealed.bin&sealed=true`,
    ];
    const memory = (field) => readFileSync(`/proc/${mira.pid}/status`, "utf8").match(new RegExp(`${field}:\\s*(\\d+)`))[1] / 1024;
    writeFileSync(`/proc/${mira.pid}/clear_refs`, "5"); // forgets the peak so far
    const before = memory("VmRSS");
    const [own, bare] = await best(
        () => mira.main.invoke("chat_upload", { token }),
        () => promisify(execFile)("curl", curl),
    );
    const native = execFileSync(`${build}/src/social/social_bench`, ["--benchmark_filter=sealing", "--benchmark_format=json"], {
        stdio: ["ignore", "pipe", "ignore"],
    });
    const sealing = JSON.parse(native).benchmarks[0].cpu_time;
    return [
        ratio("100 MiB up, beside curl and sealing", own, bare + sealing, 2),
        ratio("memory for it, beside the file", memory("VmHWM") - before, 100, 2.5, "MiB"),
    ];
}

// A picture has loaded when its last byte has: this one is followed by 40 MiB.
async function showing(mira, folder) {
    const file = join(folder, "large.png");
    await mira.main.picture(file);
    appendFileSync(file, randomBytes(40 * MIB));
    await mira.main.invoke("module_install", { id: "community" });
    const token = await mira.pick(file);
    const load =
        ({ id }) =>
        (round) =>
            mira.main.evaluate(
                (src) => new Promise((onload, onerror) => Object.assign(new Image(), { src, onload, onerror })).then(() => {}),
                `http://pexlo-cfile.localhost/${id}?${round}`,
            );
    const [sealed, plain] = await best(
        load(await mira.main.invoke("chat_upload", { token })),
        load(await mira.main.invoke("community_upload", { token })),
    );
    return ratio("a sealed file shown, beside a plain one", sealed, plain, 2);
}

async function scrolling(service, mira) {
    const polled = service.peer.requests("GET A/app/messages/poll").length;
    for (let i = 0; i < 2000; i++)
        service.peer.push({ type: "message", from: "kora", to: "mira", text: `Message ${i} `.repeat(1 + (i % 9)) });
    await until(() => service.peer.requests("GET A/app/messages/poll").length > polled, "the messages");
    const chat = await mira.chatWith("kora");
    const rows = () => chat.evaluate(() => document.querySelectorAll(".message").length);
    const longest = async () => Math.min(await chat.evaluate(scroll), await chat.evaluate(scroll), await chat.evaluate(scroll));
    await until(async () => (await rows()) === 50, "the first messages");
    const few = await longest();
    await until(async () => {
        await chat.evaluate(() => document.querySelector(".older")?.click());
        return (await rows()) >= 2000;
    }, "all messages");
    return ratio("longest frame, 2,000 messages beside 50", await longest(), few, 2);
}

// Up and down, never so near the top that more would be fetched.
async function scroll() {
    const log = document.querySelector("[role=log]");
    const lowest = log.scrollHeight - log.clientHeight;
    let [longest, step, last] = [0, -40, await new Promise(requestAnimationFrame)];
    for (let frame = 0; frame < 200; frame++) {
        if (log.scrollTop + step < 400 || log.scrollTop + step > lowest) step = -step;
        log.scrollBy(0, step);
        const now = await new Promise(requestAnimationFrame);
        [longest, last] = [Math.max(longest, now - last), now];
    }
    return longest;
}
