#!/usr/bin/env node
// node service/say.mjs kora "Ready?"        a message from Kora to Mira
// node service/say.mjs kora --plays "Drumlin"     Kora starts a game; without a title she stops
// node service/say.mjs kora --calls         Kora's call rings
// node service/say.mjs '{"type":"typing","from":"kora","to":"mira"}'     anything that README.md lists
// Talks to the service that was started last on this machine, or to the one that PEXLO_SERVICE names.

import { existsSync, readFileSync } from "node:fs";
import { request } from "node:https";
import { parseArgs } from "node:util";
import { noticeFile } from "./server/notice.mjs";

const {
    values,
    positionals: [who, text = ""],
} = parseArgs({
    allowPositionals: true,
    options: { to: { type: "string", default: "mira" }, plays: { type: "boolean" }, calls: { type: "boolean" } },
});
if (!who) {
    console.error('Say who and what: node service/say.mjs kora "Ready?"');
    process.exit(2);
}

const what = who.startsWith("{")
    ? JSON.parse(who)
    : values.plays
      ? { type: "playing", from: who, title: text || null }
      : values.calls
        ? { type: "signal", from: who, to: values.to, kind: "invite" }
        : { type: "message", from: who, to: values.to, text };
if (!process.env.PEXLO_SERVICE && !existsSync(noticeFile)) {
    console.error("No service runs here. Start one with `make run`.");
    process.exit(1);
}
const { origin, ca } = process.env.PEXLO_SERVICE
    ? { origin: process.env.PEXLO_SERVICE, ca: process.env.PEXLO_SERVICE_CA }
    : JSON.parse(readFileSync(noticeFile, "utf8"));

const call = request(
    `${origin}/_peer/push`,
    { method: "POST", ca: ca && readFileSync(ca), headers: { "content-type": "application/json" } },
    async (answer) => {
        let body = "";
        for await (const piece of answer) body += piece;
        if (answer.statusCode >= 400) {
            console.error(JSON.parse(body).message);
            process.exitCode = 1;
        }
    },
);
call.on("error", (fault) => {
    console.error(`The service does not answer at ${origin}: ${fault.message}`);
    process.exitCode = 1;
});
call.end(JSON.stringify(what));
