// Makes the page's types from the native side's own declarations, so that the two cannot differ: src/bridge/commands.ts
// from the tables of commands, one in each folder of ../src; events.ts and records/native.ts from the records.

import { existsSync, readFileSync, readdirSync, writeFileSync } from "node:fs";

import { declaration, reachedFrom, readEvents, readRecords } from "./records.mjs";

const native = new URL("../../src/", import.meta.url);
const bridge = new URL("../src/bridge/", import.meta.url);
const plain = {
    string: "string",
    boolean: "boolean",
    integer: "number",
    number: "number",
    null: "null",
    channel: "string",
    "any JSON": "unknown",
};
const notice = "// Made by scripts/commands.mjs from the native side's declarations: change those, not this file.\n";

const records = readRecords();
const events = readEvents();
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
writeFileSync(new URL("events.ts", bridge), eventTypes());
writeFileSync(new URL("records/native.ts", bridge), recordTypes());

function readTables() {
    const tables = readdirSync(native)
        .map((folder) => new URL(`${folder}/commands.tsv`, native))
        .filter(existsSync);
    return tables.map((table) => readFileSync(table, "utf8").replace(/^.*\n/, "")).join("");
}

function commandTypes() {
    const lines = commands.map(({ name, sent, answer }) => `    ${name}: [${sent}, ${answer}];\n`).join("");
    return `${notice}
import type { ${recordsIn(lines)}, ServiceAnswers } from "./records";

type ServiceAnswer<Name extends string> = Name extends keyof ServiceAnswers ? ServiceAnswers[Name] : unknown;

/** Each command with its arguments and its answer. */
export interface Commands {
${lines}}
`;
}

function eventTypes() {
    const lines = events.map(({ name, type }) => `    "${name}": ${type};\n`).join("");
    return `${notice}
import type { ${recordsIn(lines)} } from "./records";

/** The events that the native side sends to pages, with what each carries. */
export interface Events {
${lines}}
`;
}

function recordTypes() {
    const sent = reachedFrom(
        records,
        commands.map((command) => command.sent),
    );
    const answered = reachedFrom(records, [...commands.map(({ answer }) => answer), ...events.map(({ type }) => type)]);
    const declarations = [...records].map(([name, record]) => declaration(name, record, sent.has(name) && !answered.has(name)));
    return [notice, 'import type { Source } from ".";\n', ...declarations].join("\n");
}

function isRecord(name) {
    return records.has(name) || name === "Source";
}

function recordsIn(types) {
    const names = types.replace(/"[^"]*"/g, "").match(/\b[A-Z]\w+/g);
    return [...new Set(names)].filter(isRecord).sort().join(", ");
}

// "slug: string; value: integer, optional", or "none".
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
    if (text.startsWith("some of ")) return `Partial<${typeOf(text.slice("some of ".length))}>`;
    if (text.startsWith("[")) return `[${text.slice(1, -1).split(", ").map(typeOf).join(", ")}]`;
    if (text in plain) return plain[text];
    if (isRecord(text)) return text;
    throw new Error(`A table of commands names a type that the page does not know: ${text}`);
}
