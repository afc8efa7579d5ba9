// Makes src/bridge/commands.ts from the tables of commands that the native side reads too, one in each folder of
// ../src:
//     node scripts/commands.mjs            writes it
//     node scripts/commands.mjs --check    fails when it is not up to date

import { existsSync, readFileSync, readdirSync, writeFileSync } from "node:fs";

const native = new URL("../../src/", import.meta.url);
const target = new URL("../src/bridge/commands.ts", import.meta.url);
const recordsFolder = new URL("../src/bridge/records/", import.meta.url);

const records = readRecords();
const made = typesOf(readTables());

if (process.argv.includes("--check")) {
    if (readFileSync(target, "utf8") !== made) {
        console.error("src/bridge/commands.ts is not up to date: run `npm run commands`.");
        process.exit(1);
    }
} else {
    writeFileSync(target, made);
}

function readTables() {
    const tables = readdirSync(native)
        .map((folder) => new URL(`${folder}/commands.tsv`, native))
        .filter(existsSync);
    return tables.map((table) => readFileSync(table, "utf8").replace(/^.*\n/, "")).join("");
}

function typesOf(text) {
    const rows = text
        .split("\n")
        .filter(Boolean)
        .sort()
        .map((line) => line.split("\t"));
    const lines = rows.map(([name, , parameters, answer]) => {
        const type = answer.includes("any JSON") ? `ServiceAnswer<"${name}">` : typeOf(answer);
        return `    ${name}: [${argumentsOf(parameters)}, ${type}];`;
    });
    const body = `export interface Commands {\n${lines.join("\n")}\n}\n`;
    const used = [...new Set(body.match(/\b[A-Z]\w+/g))].filter((name) => records.names.has(name)).sort();
    return [
        "// Made by scripts/commands.mjs from the native side's tables of commands: change those, not this file.",
        "",
        `import type {\n${used.map((name) => `    ${name},`).join("\n")}\n} from "./records";`,
        'import type { ServiceAnswers } from "./records/service";',
        "",
        "type ServiceAnswer<Name extends string> = Name extends keyof ServiceAnswers ? ServiceAnswers[Name] : unknown;",
        "",
        "/** Each command with its arguments and its answer. */",
        body,
    ].join("\n");
}

// "core; slug: string; value: integer (32-bit), optional"; core and window are the native side's own.
function argumentsOf(text) {
    const keys = text
        .split(";")
        .map((part) => part.trim())
        .filter((part) => part.includes(":"))
        .map((part) => {
            const [, name, rest] = part.match(/^(\w+): (.*)$/);
            const optional = rest.endsWith(", optional");
            return `${name}${optional ? "?" : ""}: ${typeOf(rest.replace(/, optional$/, ""))}${optional ? " | null" : ""}`;
        });
    return keys.length ? `{ ${keys.join("; ")} }` : "null";
}

function typeOf(text) {
    if (text.endsWith(" or null")) return `${typeOf(text.slice(0, -" or null".length))} | null`;
    if (text.startsWith("list of ")) return `${typeOf(text.slice("list of ".length))}[]`;
    if (text.startsWith("list {")) return `${typeOf(text.slice("list ".length))}[]`;
    if (text.startsWith("{")) return recordWith(text.slice(1, -1));
    if (text.startsWith("[")) return `[${text.slice(1, -1).split(", ").map(typeOf).join(", ")}]`;
    if (text.startsWith("integer") || text === "number") return "number";
    if (text.startsWith("any JSON")) return "unknown";
    if (text === "channel") return "string";
    if (text.startsWith("Request")) return "ClipExport";
    if (text === "strings") return "string";
    if (["string", "boolean", "null"].includes(text) || records.names.has(text)) return text;
    throw new Error(`A table of commands names a type that the page does not know: ${text}`);
}

function recordWith(keys) {
    return records.byKeys.get(keys) ?? fail(`No record of the page has exactly the keys ${keys}`);
}

function readRecords() {
    const names = new Set();
    const byKeys = new Map();
    for (const file of readdirSync(recordsFolder)) {
        const text = readFileSync(new URL(file, recordsFolder), "utf8");
        for (const [, name] of text.matchAll(/^export (?:interface|type) (\w+)/gm)) names.add(name);
        if (file === "service.ts") continue; // those come as any JSON, never by their keys
        for (const [, name, body] of text.matchAll(/^export interface (\w+) \{\n(.*?)^\}/gms)) {
            byKeys.set([...body.matchAll(/^ {4}(\w+)\??:/gm)].map(([, key]) => key).join(", "), name);
        }
    }
    return { names, byKeys };
}

function fail(message) {
    throw new Error(message);
}
