// Makes the page's types from the native side's own declarations, so that the two cannot differ: src/bridge/commands.ts
// from the tables of commands, one in each folder of ../src, and src/bridge/records/native.ts from the records.

import { existsSync, readFileSync, readdirSync, writeFileSync } from "node:fs";

import { declaration, reachedFrom, readRecords } from "./records.mjs";

const native = new URL("../../src/", import.meta.url);
const bridge = new URL("../src/bridge/", import.meta.url);
const notice = "// Made by scripts/commands.mjs from the native side's declarations: change those, not this file.\n";

const records = readRecords();
const commands = readTables()
    .split("\n")
    .filter(Boolean)
    .sort()
    .map((line) => line.split("\t"))
    .map(([name, , parameters, answer]) => ({
        name,
        sent: argumentsOf(parameters),
        answer: answer.includes("any JSON") ? `ServiceAnswer<"${name}">` : typeOf(answer),
    }));

writeFileSync(new URL("commands.ts", bridge), commandTypes());
writeFileSync(new URL("records/native.ts", bridge), recordTypes());

function readTables() {
    const tables = readdirSync(native)
        .map((folder) => new URL(`${folder}/commands.tsv`, native))
        .filter(existsSync);
    return tables.map((table) => readFileSync(table, "utf8").replace(/^.*\n/, "")).join("");
}

function commandTypes() {
    const lines = commands.map(({ name, sent, answer }) => `    ${name}: [${sent}, ${answer}];\n`).join("");
    const used = [...new Set(lines.match(/\b[A-Z]\w+/g))].filter(isRecord).sort();
    return `${notice}
import type { ${used.join(", ")}, ServiceAnswers } from "./records";

type ServiceAnswer<Name extends string> = Name extends keyof ServiceAnswers ? ServiceAnswers[Name] : unknown;

/** Each command with its arguments and its answer. */
export interface Commands {
${lines}}
`;
}

function recordTypes() {
    const [sent, answered] = ["sent", "answer"].map((side) =>
        reachedFrom(
            records,
            commands.map((command) => command[side]),
        ),
    );
    const declarations = [...records].map(([name, record]) => declaration(name, record, sent.has(name) && !answered.has(name)));
    return [notice, 'import type { Source } from ".";\n', ...declarations].join("\n");
}

function isRecord(name) {
    return records.has(name) || name === "Source";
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
    if (text === "strings") return "string";
    if (["string", "boolean", "null"].includes(text) || isRecord(text)) return text;
    throw new Error(`A table of commands names a type that the page does not know: ${text}`);
}

// "{id, name}": of the records with just these keys, the first.
function recordWith(keys) {
    const [name] = [...records].find(([, { fields }]) => fields?.map(({ key }) => key).join(", ") === keys) ?? [];
    return name ?? fail(`No record has exactly the keys ${keys}`);
}

function fail(message) {
    throw new Error(message);
}
