// How `make run` starts Pexlo: with a program in its place that only says which service it was given.

import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { after, afterEach, before, test } from "node:test";
import { fileURLToPath } from "node:url";

import { within } from "./waiting.mjs";

const folder = mkdtempSync(join(tmpdir(), "pexlo-run-"));
const started = [];
afterEach(async () => {
    for (const script of started.splice(0)) {
        if (script.exitCode !== null) continue;
        script.kill();
        await once(script, "exit");
    }
});
after(() => rmSync(folder, { recursive: true, force: true }));

function startScript(name, ...args) {
    const env = { ...process.env, DISPLAY: ":none", HOME: folder, XDG_RUNTIME_DIR: folder };
    const script = spawn("node", [join(folder, name), ...args], { env, stdio: ["ignore", "pipe", "pipe"] });
    started.unshift(script);
    return script;
}

async function servicesOf(pcs, run = startScript("scripts/run.mjs", "--pcs", String(pcs))) {
    const services = [];
    for await (const line of createInterface({ input: run.stderr })) {
        services.push(line.split(" ")[1]);
        if (services.length === pcs) return services;
    }
    throw new Error(`It ended after ${services.length} of ${pcs}.`);
}

const answers = (service) =>
    fetch(service).then(
        () => true,
        ({ cause }) => cause.code !== "ECONNREFUSED",
    );

before(() => {
    for (const part of ["scripts", "service", "tests/pc"])
        cpSync(fileURLToPath(new URL(`../${part}`, import.meta.url)), join(folder, part), { recursive: true });
    mkdirSync(join(folder, "build"));
    writeFileSync(join(folder, "build/pexlo"), '#!/bin/sh\necho "2026-12-28T10:00:00 $PEXLO_SERVICE"\nexec sleep 600\n', {
        mode: 0o755,
    });
});

test("a second PC that is started in another terminal meets the first one at its service", async () => {
    mkdirSync(join(folder, ".run/pc/dosdevices"), { recursive: true }); // the very first start was ended there
    const [service] = await within(servicesOf(1), "the first PC");
    assert.match(service, /^https:/);
    assert.ok(existsSync(join(folder, ".run/pc/user.reg")), "the sample PC is whole");
    assert.deepEqual(await within(servicesOf(2), "both PCs"), [service, service]);
});

test("a service that is left over from a folder that was removed is not trusted, and none outlasts its terminal", async (t) => {
    const port = createServer().listen(8443, "127.0.0.1");
    t.after(() => port.close());
    await once(port, "listening").catch(() => {}); // somebody else has it
    const left = startScript("service/main.mjs", "--data", join(folder, ".run/service"));
    const { origin } = JSON.parse(await within(once(left.stdout, "data"), "the service that is left over"));
    rmSync(join(folder, ".run"), { recursive: true });
    const run = startScript("scripts/run.mjs");
    const [service] = await within(servicesOf(1, run), "the PC");
    assert.notEqual(service, origin);
    assert.ok(await answers(service));
    // As a terminal that is closed: nobody reads any more.
    run.stdout.destroy();
    run.stderr.destroy();
    run.kill("SIGHUP");
    await within(once(run, "exit"), "its end");
    assert.equal(await answers(service), false);
    assert.deepEqual(await within(servicesOf(1), "the next start"), [service], "Pexlo is signed in at that address");
});
