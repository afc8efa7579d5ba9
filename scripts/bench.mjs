// Measures, and prints each figure beside its limit: node scripts/bench.mjs [WORD]   only what has WORD in its name
//
// Native code: every NAME_bench.cpp (Google Benchmark); its limit is its label, "limit 3 ms".
// The whole program: every tests/bench/*.mjs, whose `measure` gives rows {name, value, unit, limit, note}.

import { execFileSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { fileURLToPath, pathToFileURL } from "node:url";

const root = fileURLToPath(new URL("..", import.meta.url));
const build = process.env.PEXLO_BUILD ?? `${root}build`;
const wanted = process.argv[2] ?? "";
process.env.PEXLO_PROGRAM ??= `${build}/pexlo`;
process.env.PEXLO_BARE_WINDOW ??= `${build}/tests/bench/bare_window`;

execFileSync("ninja", ["-C", build, "benches"], { stdio: ["ignore", "ignore", "inherit"] });

for (const file of readdirSync(`${build}/src`, { recursive: true })
    .filter((name) => /\/\w+_bench$/.test(name))
    .sort()) {
    const output = execFileSync(`${build}/src/${file}`, [`--benchmark_filter=${wanted}`, "--benchmark_format=json"], {
        encoding: "utf8",
        stdio: ["ignore", "pipe", "ignore"],
    });
    for (const { name, cpu_time, time_unit, label } of output.trim() ? JSON.parse(output).benchmarks : [])
        print({ name, value: cpu_time, unit: time_unit, limit: label?.replace(/^limit /, "") });
}
for (const file of readdirSync(`${root}tests/bench`)
    .filter((name) => name.endsWith(".mjs"))
    .sort()) {
    if (!file.includes(wanted)) continue;
    const { measure } = await import(pathToFileURL(`${root}tests/bench/${file}`));
    for (const row of await measure()) print(row);
}

function print({ name, value, unit, limit, note }) {
    const figure = `${value < 10 ? value.toFixed(2) : Math.round(value)} ${unit}`;
    console.log(`${name.padEnd(52)} ${figure.padStart(12)}   ${limit ? `limit ${limit}` : ""}${note ? `   (${note})` : ""}`);
}
