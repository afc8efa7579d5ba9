// Installing a game over the loopback address, beside curl, zstd and sha256sum putting the same bytes on the disk.

import { execFile, execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

import { startService } from "../../service/service.mjs";
import { openDesk } from "../driver.mjs";
import { startShopper } from "../shoppers.mjs";

const FILES = 10;

export async function measure() {
    const [service, desk] = await Promise.all([startService(), openDesk({})]);
    try {
        const small = await install(service, desk, "lanterntram", 100e6);
        const large = await install(service, desk, "loworbitbakery", 1e9);
        const tools = await withTools(service, large.files);
        const megabytes = (bytes) => `${Math.round(bytes / 1e6)} MB`;
        return [
            {
                name: "installing 1 GB beside curl, zstd -d and sha256sum",
                value: large.seconds / tools,
                unit: "times",
                limit: "1.5 times",
                note: `${large.seconds.toFixed(1)} s beside ${tools.toFixed(1)} s`,
            },
            {
                name: "peak memory at 1 GB beside that at 100 MB",
                value: large.peak / small.peak,
                unit: "times",
                limit: "1.1 times",
                note: `${megabytes(large.peak)} beside ${megabytes(small.peak)}`,
            },
        ];
    } finally {
        await desk.close();
        await service.stop();
    }
}

// Like most of a game's bytes, these do not compress.
async function install(service, desk, app, size) {
    const files = Object.fromEntries(Array.from({ length: FILES }, (_, n) => [`part${n}`, randomBytes(size / FILES)]));
    service.peer.push({ type: "build", app, exe: "part0", files });
    const { pexlo, main, install } = await startShopper({ service, desk, as: "mira" });
    try {
        await main.invoke("shop_claim", { app });
        const began = performance.now();
        const failure = await install(app);
        const seconds = (performance.now() - began) / 1000;
        if (failure) throw new Error(failure);
        const peak = 1024 * /VmHWM:\s*(\d+)/.exec(readFileSync(`/proc/${pexlo.pid}/status`, "utf8"))[1];
        return { files, seconds, peak };
    } finally {
        await pexlo.stop();
    }
}

async function withTools(service, files) {
    for (const content of Object.values(files))
        service.peer.script({
            on: "GET S/frames",
            status: 200,
            body: execFileSync("zstd", ["-q1"], { input: content, maxBuffer: 1 << 28 }),
        });
    const folder = mkdtempSync(join(tmpdir(), "pexlo-yardstick-"));
    try {
        const fetch = `curl -sf --cacert "${service.ca}" ${service.origin}/frames | zstd -qd | tee $name | sha256sum`;
        const began = performance.now();
        const script = `for name in ${Object.keys(files).join(" ")}; do ${fetch}; done; sync *`;
        await promisify(execFile)("bash", ["-eo", "pipefail", "-c", script], { cwd: folder });
        return (performance.now() - began) / 1000;
    } finally {
        rmSync(folder, { recursive: true });
    }
}
