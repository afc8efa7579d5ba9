// Measures, prints each figure beside its limit and marks what is over it: node scripts/bench.mjs [TOPIC…]
//
// A topic is a folder of src, a file of tests/bench, or both.
// Native code: every NAME_bench.cpp (Google Benchmark). Its label begins with its limit, in its own unit: "limit 3 ms".
// The whole program: a file whose `measure` gives rows {name, value, unit, limit, note}. A limit is a text that begins with
// the greatest value, or with "at least". The file may export the further targets that it `needs`, and `onlyWhenAsked`.

import { execFileSync, fork } from "node:child_process";
import { once } from "node:events";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { dirname } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const build = process.env.PEXLO_BUILD ?? `${root}build`;
process.env.PEXLO_PROGRAM ??= `${build}/pexlo`;
process.env.PEXLO_BARE_WINDOW ??= `${build}/tests/bench/bare_window`;

const load = (topic) => import(pathToFileURL(`${root}tests/bench/${topic}.mjs`));
const make = (...targets) => execFileSync("ninja", ["-C", build, "--quiet", ...targets], { encoding: "utf8" });

if (process.send) process.send(await (await load(process.argv[2])).measure(), () => process.exit());
else await measureTopics(process.argv.slice(2));

async function measureTopics(wanted) {
    const all = [...nativeBenches(), ...programBenches()];
    const unknown = wanted.find((name) => !all.some(({ topic }) => topic === name));
    if (unknown) {
        console.error(`There is no topic "${unknown}", only: ${[...new Set(all.map(({ topic }) => topic))].sort().join(", ")}`);
        process.exit(2);
    }
    const [over, failed] = [[], []];
    for (const { topic, measure } of all.filter(({ topic }) => !wanted.length || wanted.includes(topic))) {
        try {
            for (const row of await measure(wanted.includes(topic))) {
                print(row);
                if (isOver(row)) over.push(row);
            }
        } catch (failure) {
            console.log(`FAILED ${topic}: ${failure.message}\n${failure.stdout ?? ""}`.trim());
            failed.push(topic);
        }
    }
    console.log(`\n${over.length || "Nothing"} over its limit.${failed.length ? ` Not measured: ${failed.join(", ")}.` : ""}`);
    over.forEach(print);
    process.exitCode = over.length || failed.length ? 1 : 0;
}

// One program for each library that has measurements.
function nativeBenches() {
    const libraryOf = (path) => (existsSync(`${root}src/${path}/CMakeLists.txt`) ? path : libraryOf(dirname(path)));
    const sources = readdirSync(`${root}src`, { recursive: true }).filter((file) => file.endsWith("_bench.cpp"));
    return [...new Set(sources.map(libraryOf))].sort().map((folder) => ({
        topic: folder.split("/")[0],
        measure() {
            const [, name] = readFileSync(`${root}src/${folder}/CMakeLists.txt`, "utf8").match(/pexlo_folder\(\s*(\w+)/);
            make(`${name}_bench`);
            const options = { encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] };
            const output = execFileSync(`${build}/src/${folder}/${name}_bench`, ["--benchmark_format=json"], options);
            return JSON.parse(output).benchmarks.map(nativeRow);
        },
    }));
}

function nativeRow({ name, cpu_time, time_unit, label, error_message }) {
    if (error_message) throw new Error(`${name}: ${error_message}`);
    const [, limit, note = label] = label?.match(new RegExp(`^limit ([\\d.]+ ${time_unit})\\b[,: ]*(.*)`)) ?? [];
    if (!limit && label?.startsWith("limit")) throw new Error(`${name}: "${label}" is no limit in ${time_unit}`);
    return { name: name.replace(/\/iterations:.*/, ""), value: cpu_time, unit: time_unit, limit, note };
}

// Each in a process of its own, so that one that breaks takes no other along.
function programBenches() {
    const topics = readdirSync(`${root}tests/bench`).flatMap((file) => file.match(/^(.+)\.mjs$/)?.[1] ?? []);
    return topics.sort().map((topic) => ({
        topic,
        async measure(isAskedFor) {
            const { needs = [], onlyWhenAsked } = await load(topic);
            if (onlyWhenAsked && !isAskedFor) return [];
            make("pexlo", ...needs);
            let rows;
            const child = fork(fileURLToPath(import.meta.url), [topic], { serialization: "advanced" });
            child.on("message", (measured) => (rows = measured));
            const [code, signal] = await once(child, "close");
            if (!rows) throw new Error(`it ended with ${code ?? signal}`);
            return rows;
        },
    }));
}

// A figure that is no number is over every limit.
function isOver({ value, limit }) {
    if (!limit) return false;
    const [, least, bound] = String(limit).match(/^(at least )?([\d.]*)/);
    return !(least ? value >= parseFloat(bound) : value <= parseFloat(bound));
}

function print(row) {
    const { name, value, unit, limit, note } = row;
    const figure = `${value < 10 && !Number.isInteger(value) ? value.toFixed(2) : Math.round(value)} ${unit}`;
    const words = [name.padEnd(56), figure.padStart(16), limit && `  limit ${limit}`, note && `  (${note})`];
    console.log(`${isOver(row) ? "OVER" : "    "} ${words.filter(Boolean).join(" ")}`);
}
