#!/usr/bin/env node
// node service/main.mjs [--port N] [--data DIR] [--fresh]
// Starts the service, prints where it answers and runs until it is asked to end.

import { rmSync, writeFileSync } from "node:fs";
import { parseArgs } from "node:util";
import { noticeFile } from "./server/notice.mjs";
import { startService } from "./service.mjs";

const { values } = parseArgs({
    options: { port: { type: "string", default: "0" }, data: { type: "string" }, fresh: { type: "boolean", default: false } },
});

const service = await startService({ port: Number(values.port), data: values.data, fresh: values.fresh, lively: true });
const notice = JSON.stringify({ origin: service.origin, ca: service.ca, link: `${service.origin}/link` });
writeFileSync(noticeFile, notice, { mode: 0o600 });
console.log(notice);

for (const signal of ["SIGTERM", "SIGINT"]) {
    process.once(signal, async () => {
        rmSync(noticeFile, { force: true });
        await service.stop();
        process.exit(0);
    });
}
