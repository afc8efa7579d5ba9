// The vault in the running program, with other programs as witnesses.

import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import {
    closeSync,
    mkdirSync,
    openSync,
    readdirSync,
    readFileSync,
    readSync,
    renameSync,
    rmSync,
    statSync,
    symlinkSync,
    writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { after, before, test } from "node:test";
import { fileURLToPath } from "node:url";

import { startService } from "../service/service.mjs";
import { openDesk, until } from "./driver.mjs";
import { master, startWithVault } from "./vault.mjs";

const password = 'hunter2,"漢" and what else a person remembers';
const totp = "JBSWY3DPEHPK3PXP";
let desk, service, data, file, pexlo, main, save;
let logs = "";

const filesIn = (folder) =>
    readdirSync(folder, { withFileTypes: true }).flatMap((one) =>
        one.isDirectory() ? filesIn(join(folder, one.name)) : one.isFile() ? [join(folder, one.name)] : [],
    );
const script = fileURLToPath(new URL("vault_witness.py", import.meta.url));
const python = (args, input) =>
    execFileSync("/usr/bin/python3", [script, ...args], { input, encoding: "utf8", maxBuffer: 1 << 28 });
const failure = (promise) => promise.then(() => "no failure", String);
const unlock = () => main.invoke("vault_unlock", { password: master });
const list = (query = "") => main.invoke("vault_list", { query });
const mode = (path) => statSync(path).mode & 0o777;
const paste = (selection = "clipboard") => desk.run("xclip", ["-o", "-selection", selection]).catch(() => "");

// In all that a program has written to, piece by piece. It is held still meanwhile: the memory of a thread that ends, say,
// would be gone before it is read.
function isInMemory(pid, text) {
    const wanted = ["utf8", "utf16le"].map((as) => Buffer.from(text, as));
    const piece = Buffer.alloc(1 << 24);
    const memory = openSync(`/proc/${pid}/mem`);
    const holds = (from, to) => {
        for (let at = from; at < to; at += piece.length - 200) {
            const size = readSync(memory, piece, 0, Math.min(piece.length, to - at), at);
            if (wanted.some((bytes) => piece.subarray(0, size).includes(bytes))) return true;
        }
        return false;
    };
    const threads = `/proc/${pid}/task`;
    const stands = (thread) => {
        try {
            return /\) T /.test(readFileSync(join(threads, thread, "stat"), "utf8"));
        } catch {
            return false; // it has just ended
        }
    };
    process.kill(pid, "SIGSTOP");
    try {
        while (!readdirSync(threads).every(stands));
        const areas = readFileSync(`/proc/${pid}/maps`, "utf8").matchAll(/^(\w+)-(\w+) rw/gm);
        return [...areas].some(([, from, to]) => holds(parseInt(from, 16), parseInt(to, 16)));
    } finally {
        process.kill(pid, "SIGCONT");
        closeSync(memory);
    }
}

async function restart(end) {
    await end();
    logs += pexlo.log();
    ({ pexlo, main, save } = await startWithVault({ desk, service, data }));
    // An add-on that was twice cut off while it started is left out.
    await main.page.waitForFunction(() => localStorage.getItem("pexlo.moduleRunning") === "{}" && globalThis.PexloModule_vault);
    await unlock();
}

before(async () => {
    [desk, service] = await Promise.all([openDesk(), startService()]);
    mkdirSync((data = join(desk.folder, "mira")));
    ({ pexlo, main, save } = await startWithVault({ desk, service, data, as: "mira" }));
});
after(async () => {
    await pexlo?.stop();
    await Promise.all([desk?.close(), service?.stop()]);
});

test("a person makes a vault, adds a login, sees its code and copies its password for 20 seconds", async () => {
    const openVault = () => main.click("nav ::-p-text(Vault)");
    const field = (name) => `::-p-aria(${name})`;
    await openVault();
    await main.type(field("Master password"), master);
    await main.type(field("Once more"), `${master}\n`);
    await main.click("text=New login");
    await main.type(field("Name"), "Mail");
    await main.type(field("Password"), password);
    await main.type(field("Two-factor secret, if it has one"), `${totp}\n`);

    const step = () => Math.floor(Date.now() / 30_000);
    const first = step();
    // It goes when it runs out, which may be at once.
    const shown = await until(async () => {
        await main.page.click("::-p-text(Show code)").catch(() => {});
        return main.page.$eval(".vault-code b", (code) => code.textContent).catch(() => "");
    }, "the code");
    const since = ["--totp", "--base32", `--now=@${first * 30}`, `--window=${step() - first}`, totp];
    assert.ok(execFileSync("oathtool", since, { encoding: "utf8" }).split("\n").includes(shown), shown);

    // Typed into the page, it came past places that are not the vault's to clean.
    await restart(() => pexlo.stop());
    await openVault();
    const copiedAt = Date.now();
    await main.click(field("Copy the password"));
    assert.equal(await until(paste), password);
    assert.equal(await paste("primary"), "");
    await until(async () => !(await paste()), "an empty clipboard");
    assert.ok(Date.now() - copiedAt >= 20_000);
    assert.ok(isInMemory(pexlo.pid, password), "the search sees an open vault");
    await main.invoke("vault_lock");
    // The clipboard is empty a moment before its buffers are.
    await until(() => !isInMemory(pexlo.pid, password), "a memory without the password");
    assert.match(readFileSync(`/proc/${pexlo.pid}/limits`, "utf8"), /^Max core file size +1 /m);
    await unlock();

    file = filesIn(data).find((path) => path.endsWith("vault.pxvt"));
    assert.deepEqual([mode(file), mode(`${file}.bak`)], [0o600, 0o600]);
    assert.equal(JSON.parse(python(["open", file, master])).entries[0].password, password);
});

test("the program's end takes a password from a clipboard manager, and nothing else", async () => {
    const [{ id }] = await list();
    const book = "chapter ".repeat(200_000); // which the display hands over in parts
    for (const [copied, left] of [
        [password, ""],
        ["a recipe", "a recipe"],
        [book, book],
    ]) {
        await main.invoke("vault_copy", { id, field: "password" });
        desk.spawn("xclip", ["-quiet", "-selection", "clipboard"], { stdio: ["pipe", "ignore", "ignore"] }).stdin.end(copied);
        const formats = () => desk.run("xclip", ["-o", "-selection", "clipboard", "-t", "TARGETS"]);
        await until(async () => !(await formats()).includes("passwordManagerHint"), "the other program's copy");
        await restart(() => pexlo.stop());
        assert.equal(await paste(), left);
    }
});

test("what Python seals opens, and what does not read gets its sentence and stays as it is", async () => {
    const own = readFileSync(file);
    const content = python(["open", file, master]);
    const sealed = (text, lanes = 1) => (python(["seal", file, master, `${lanes}`], text), readFileSync(file));
    for (const lanes of [1, 4, 16]) {
        sealed(content, lanes);
        await unlock();
        await save({ title: `${lanes} lanes` });
        const titles = JSON.parse(python(["open", file, master])).entries.map(({ title }) => title);
        assert.deepEqual(titles, ["Mail", `${lanes} lanes`]);
    }

    const good = sealed(content);
    const changed = (at, bytes) => Buffer.concat([good.subarray(0, at), Buffer.from(bytes), good.subarray(at + bytes.length)]);
    const unreadable = "The vault file is not one this program can read.";
    await main.invoke("vault_lock");
    for (const [bytes, sentence] of [
        [good.subarray(0, 72), "This is not a Pexlo vault file."],
        [changed(4, [2]), "This is not a Pexlo vault file."],
        [good.subarray(0, -1), "That is not the right password."],
        [changed(100, [good[100] ^ 1]), "That is not the right password."],
        [changed(9, [3]), "That is not the right password."],
        [changed(5, [255, 255, 255, 255]), unreadable],
        [changed(9, [65]), unreadable],
        [changed(13, [0]), unreadable],
        [Buffer.concat([good], 33_554_433), unreadable],
        [sealed(`{"x":${"[".repeat(1e6)}${"]".repeat(1e6)}}`), "The vault file is damaged."],
        [sealed('{"entries":[],"entries":[]}'), "The vault file is damaged."],
    ]) {
        writeFileSync(file, bytes);
        assert.equal(await failure(unlock()), `said:${sentence}`);
        assert.ok(readFileSync(file).equals(bytes));
    }
    writeFileSync(file, own);
    await unlock();
});

test("a login that could not be saved and is corrected before the next try is there once", async () => {
    await restart(() => pexlo.stop()); // its page finds an open vault
    const name = (of) => `::-p-aria(${of})`;
    await main.click("nav ::-p-text(Vault)");
    await main.click("text=New login");
    await main.type(name("Name"), "Ruoter");
    symlinkSync("/dev/full", `${file}.tmp`);
    await main.type(name("Password"), "mistyped\n");
    await main.see("The disk is full");
    for (const [field, text] of [
        ["Name", "Router"],
        ["Password", "right\n"],
    ]) {
        await (await main.page.waitForSelector(name(field))).click({ count: 3 });
        await main.type(name(field), text);
    }
    await until(async () => (await list("router")).length, "the login");
    await restart(() => pexlo.stop());
    const titles = (await list()).map(({ title }) => title);
    assert.deepEqual([titles.includes("Ruoter"), titles.filter((title) => title === "Router").length], [false, 1]);
    assert.equal((await main.invoke("vault_get", { id: (await list("router"))[0].id })).password, "right");
});

test("a full disk and kill -9 lose nothing that was reported as saved", async () => {
    const earlier = readFileSync(file);
    symlinkSync("/dev/full", `${file}.tmp`);
    assert.match(await failure(save({ title: "No room" })), /^said:The disk is full\./);
    assert.ok(readFileSync(file).equals(earlier));

    const saved = [];
    const saving = async () => {
        for (;;) saved.push(await save({ title: "Many", password }));
    };
    const savers = Promise.allSettled([saving(), saving(), saving(), saving()]);
    await until(() => saved.length >= 60, "many saves");
    await restart(() => pexlo.kill());
    await savers;
    const there = new Set((await list()).map(({ id }) => id));
    assert.deepEqual(
        saved.filter((id) => !there.has(id)),
        [],
    );
});

test("a vault whose folder is out of reach gets a sentence, and what was to be saved a second chance", async () => {
    const folder = dirname(file);
    renameSync(folder, `${folder}-away`);
    symlinkSync(folder, folder);
    for (const attempt of [() => save({ title: "Meanwhile" }), () => main.invoke("vault_create", { password: master })])
        assert.match(await failure(attempt()), /^said:Pexlo cannot get at the vault\./);
    rmSync(folder);
    renameSync(`${folder}-away`, folder);
    await save({ title: "Then" });
    await restart(() => pexlo.stop());
    assert.deepEqual([(await list("meanwhile")).length, (await list("then")).length], [1, 1]);
});

test("a login goes to another Pexlo, once its keys were checked", async (t) => {
    const kora = await startWithVault({ desk, service, as: "kora" });
    t.after(() => kora.pexlo.stop());
    await kora.main.invoke("vault_create", { password: "another master" });
    await until(async () => (await kora.main.invoke("e2e_status")).state === "ready", "Kora's keys");

    const [{ id }] = await list("mail");
    const send = () => main.invoke("vault_share_send", { id, username: "kora", toName: " Kora " });
    assert.match(await failure(send()), /^said:Passwords go only to keys you have checked/);
    await main.invoke("e2e_peer_trust", { username: "kora", verified: true, acceptNew: false });
    service.peer.script({ on: "POST A/app/vault/shares", status: 409 });
    assert.equal(await failure(send()), "said:kora and you have to follow each other to share logins.");
    await send();
    await send();

    const sent = (await list("mail"))[0].sharedWith;
    assert.equal(sent[0].toName, "Kora");
    await main.invoke("vault_share_forget", { id: sent[0].id });
    assert.deepEqual((await list("mail"))[0].sharedWith, [sent[1]]);

    const { incoming } = await kora.main.invoke("vault_shares");
    assert.deepEqual(
        incoming.map(({ from, title, problem }) => [from, title, problem]),
        [["mira", "Mail", null]],
    );
    const taken = await kora.main.invoke("vault_get", {
        id: await kora.main.invoke("vault_share_accept", { id: incoming[0].id }),
    });
    assert.deepEqual([taken.password, taken.totp, taken.sharedFrom.from], [password, totp, "mira"]);
    assert.deepEqual((await main.invoke("vault_shares")).outgoing, []);

    await main.invoke("vault_phone_copy", { on: true });
    assert.ok((await service.peer.request("PUT A/app/vault/copy")).status < 300);
});

test("the export is the only place where a password stands in the clear", async () => {
    await save({ title: "=Sum", password, notes: "two\nlines" });
    const name = await main.invoke("vault_export");
    await pexlo.stop();

    const holders = filesIn(data).filter((path) =>
        ["hunter2", "correct horse", totp].some((secret) =>
            ["utf8", "utf16le"].some((as) => readFileSync(path).includes(secret, 0, as)),
        ),
    );
    assert.deepEqual(holders, [join(data, "Downloads", name)]);
    assert.doesNotMatch(logs + pexlo.log(), /hunter2|correct horse/);
    assert.equal(mode(holders[0]), 0o600);
    assert.deepEqual(JSON.parse(python(["csv", holders[0]])).at(-1), {
        title: "'=Sum",
        url: "",
        username: "",
        password,
        notes: "two\nlines",
        folder: "",
        totp: "",
    });
});
