// A laptop that changes networks, and its service: two machines with a cable between them. Both are network namespaces,
// which end with the test; it runs itself anew in the first one.

import assert from "node:assert/strict";
import { execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import { readFileSync, readlinkSync } from "node:fs";
import { request } from "node:https";
import { test } from "node:test";
import { fileURLToPath } from "node:url";

import { openDesk, startSignedIn, until } from "./driver.mjs";

const machine = ["unshare", ...(process.getuid() === 0 ? [] : ["--map-root-user"]), "--net"];
const on = (program, ...args) => execFileSync(program, args, { stdio: ["ignore", "pipe", "inherit"], encoding: "utf8" });

if (process.env.PEXLO_LAPTOP) {
    test("after a change of networks, messages come and go again", roam);
} else {
    const [program, ...args] = machine;
    const skip = spawnSync(program, [...args, "true"]).status !== 0 && "no network namespace can be made here";
    test("a laptop changes networks", { skip }, async (t) => {
        const { NODE_TEST_CONTEXT, ...env } = process.env; // or it would report to this one's runner
        const laptop = spawn(program, [...args, process.execPath, "--test", fileURLToPath(import.meta.url)], {
            env: { ...env, PEXLO_LAPTOP: "1" },
            stdio: ["ignore", "pipe", "inherit"],
        });
        const [report, [code]] = await Promise.all([laptop.stdout.toArray(), once(laptop, "exit")]);
        const words = Buffer.concat(report).toString();
        assert.equal(code, 0, words);
        for (const [, line] of words.matchAll(/(a message \w+ .* after the move)/g)) t.diagnostic(line);
    });
}

async function roam(t) {
    const service = await startServiceAcrossTheCable();
    const desk = await openDesk();
    const { pexlo, main } = await startSignedIn({ service, as: "mira", desk });
    t.after(async () => {
        await pexlo.stop();
        await desk.close();
        service.stop();
    });
    const send = (reference) => main.invoke("message_send", { to: "kora", body: "Here I am", reference });
    await send("before-the-move");

    on("ip", "address", "flush", "dev", "cable");
    on("ip", "address", "add", "10.0.0.3/24", "dev", "cable");
    const moved = Date.now();
    const after = () => `${((Date.now() - moved) / 1000).toFixed(1)} s after the move`;
    let heard = false;
    void main.next("messages:new").then(() => (heard = true));
    await until(() => send("after-the-move").catch(() => null), "a message to go");
    t.diagnostic(`a message went ${after()}`);
    // What comes before the program asks again is history, and not news: Kora goes on writing.
    await until(async () => {
        await service.peer.push({ type: "message", from: "kora", to: "mira", text: "Where are you?" });
        await new Promise((resolve) => setTimeout(resolve, 500));
        return heard;
    }, "a message to come");
    t.diagnostic(`a message came ${after()}`);
}

// Its peer is called over the network too.
async function startServiceAcrossTheCable() {
    const script = `
        import { startService } from ${JSON.stringify(new URL("../service/service.mjs", import.meta.url))};
        process.stdin.once("data", async () => {
            const { origin, ca } = await startService({ address: "10.0.0.1" });
            console.log(JSON.stringify({ origin, ca }));
        });`;
    const server = spawn("unshare", ["--net", process.execPath, "--input-type=module", "--eval", script], {
        stdio: ["pipe", "pipe", "inherit"],
    });
    const names = (process) => readlinkSync(`/proc/${process}/ns/net`);
    await until(() => names(server.pid) !== names("self"), "the service's machine");
    const there = (...command) => on("nsenter", "--net", "--target", String(server.pid), "ip", ...command);
    on("ip", "link", "set", "lo", "up");
    on("ip", "link", "add", "cable", "type", "veth", "peer", "name", "cable", "netns", String(server.pid));
    there("address", "add", "10.0.0.1/24", "dev", "cable");
    there("link", "set", "cable", "up");
    on("ip", "address", "add", "10.0.0.2/24", "dev", "cable");
    on("ip", "link", "set", "cable", "up");
    server.stdin.write("begin");
    const [line] = await once(server.stdout, "data");
    const { origin, ca } = JSON.parse(line);
    const call = (name) => (what) =>
        new Promise((resolve, reject) => {
            const headers = { "content-type": "application/json" };
            request(`${origin}/_peer/${name}`, { method: "POST", ca: readFileSync(ca), headers, agent: false }, resolve)
                .on("error", reject)
                .end(JSON.stringify(what));
        });
    return { origin, ca, peer: { approve: call("approve"), push: call("push") }, stop: () => server.kill() };
}
