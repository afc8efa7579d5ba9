// How `make run` starts Pexlo: with a program in its place that only says which service it was given.

import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { after, test } from "node:test";
import { fileURLToPath } from "node:url";

import { within } from "./waiting.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-run-"));
const started = [];
after(async () => {
    for (const run of started) {
        if (run.exitCode !== null) continue;
        run.kill();
        await once(run, "exit");
    }
    rmSync(folder, { recursive: true, force: true });
});

async function servicesOf(pcs) {
    const env = { ...process.env, DISPLAY: ":none", HOME: folder, XDG_RUNTIME_DIR: folder };
    const run = spawn("node", [join(folder, "scripts/run.mjs"), "--pcs", String(pcs)], {
        env,
        stdio: ["ignore", "ignore", "pipe"],
    });
    started.unshift(run);
    const services = [];
    for await (const line of createInterface({ input: run.stderr })) {
        services.push(line.split(" ")[1]);
        if (services.length === pcs) return services;
    }
    throw new Error(`It ended after ${services.length} of ${pcs}.`);
}

test("a second PC that is started in another terminal meets the first one at its service", async () => {
    for (const part of ["scripts", "service", "tests/pc"])
        cpSync(fileURLToPath(new URL(`../${part}`, import.meta.url)), join(folder, part), { recursive: true });
    mkdirSync(join(folder, "build"));
    writeFileSync(join(folder, "build/pexlo"), '#!/bin/sh\necho "2026-12-28T10:00:00 $PEXLO_SERVICE"\nexec sleep 600\n', {
        mode: 0o755,
    });
    const [service] = await within(servicesOf(1), "the first PC");
    assert.match(service, /^https:/);
    assert.deepEqual(await within(servicesOf(2), "both PCs"), [service, service]);
});
