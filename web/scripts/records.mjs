// Reads the native side's records (../src/records) and says what each is on the page.

import { readFileSync, readdirSync } from "node:fs";

const folder = new URL("../../src/records/", import.meta.url);
const plain = { bool: "boolean", "std::string": "string", Secret: "string", json: "unknown", double: "number" };

const text = readdirSync(folder)
    .filter((file) => file.endsWith(".h"))
    .sort()
    .map((file) => readFileSync(new URL(file, folder), "utf8"))
    .join("\n")
    .replace(/"(?:[^"\\\n]|\\.)*"|\/\/.*/g, (found) => (found.startsWith("//") ? "" : found));

/** What pages are told: each event's name with the type that it carries. */
export function readEvents() {
    return [...text.matchAll(/\bEvent<([^;]*)>\s+\w+\{\s*"([^"]+)"\}/g)]
        .map(([, type, name]) => ({ name, type: type ? typeOf(type) : "null" }))
        .sort((one, other) => (one.name < other.name ? -1 : 1));
}

/** By name: { fields: [{ key, type, rule }] } for a record, { type } for an enumeration or another name of a type. */
export function readRecords() {
    const records = new Map();
    const members = new Map();

    for (const [, name, words] of text.matchAll(/^SPELLINGS\((\w+),((?:\s*"[^"]*",?)+)\)/gm))
        records.set(name, { type: words.match(/"[^"]*"/g).join(" | ") });
    // A variant has a form of its own in JSON: the page spells it out beside these.
    for (const [, name, type] of text.matchAll(/^using (\w+) = (?!std::variant)([^;]+);/gm))
        records.set(name, { type: typeOf(type) });

    for (const [, template, name, base, body] of text.matchAll(
        /^(template <.*>\n)?struct (\w+)(?: : (\w+))? \{\n([^]*?)^\};/gm,
    )) {
        const [, before, cited, list] = body.match(/^([^]*?)\bRECORD(_CITED)?\(((?:[^()]|\([^()]*\))*)\)/) ?? [];
        if (!list || template) continue;
        members.set(name, new Map([...(members.get(base) ?? []), ...membersIn(before)]));
        const fields = split(list)
            .slice(cited ? 2 : 1)
            .map((field) => {
                const [, rule = "", member, key = member] = field.match(/^(?:([A-Z_]+)\(\s*)?(\w+)(?:,\s*"(.*)")?\)?$/);
                if (!members.get(name).has(member)) throw new Error(`The record ${name} names ${member}, which is not declared.`);
                return { key, rule, type: typeOf(members.get(name).get(member)) };
            });
        records.set(name, { fields });
    }
    return records;
}

/** The records that these types name, and those inside them. */
export function reachedFrom(records, types, reached = new Set()) {
    for (const name of types
        .join(" ")
        .replace(/"[^"]*"/g, "")
        .match(/\b[A-Z]\w*/g) ?? []) {
        const record = records.get(name);
        if (!record || reached.has(name)) continue;
        reached.add(name);
        reachedFrom(records, record.fields?.map(({ type }) => type) ?? [record.type], reached);
    }
    return reached;
}

/** In a record that the page only sends, it may leave out whatever the native side can do without. */
export function declaration(name, { fields, type }, onlySent) {
    if (!fields) return `export type ${name} = ${type};\n`;
    const lines = fields.map(({ key, type, rule }) => {
        const optional = rule === "LEFT_OUT" || (onlySent && (rule.startsWith("DEFAULTED") || type.endsWith(" | null")));
        return optional ? `    ${key}?: ${type.replace(/ \| null$/, "")};\n` : `    ${key}: ${type};\n`;
    });
    return `export interface ${name} {\n${lines.join("")}}\n`;
}

// "std::string id, kind = "TEXT"; bool mine = false;" gives each name with its type.
function membersIn(declarations) {
    return split(declarations, ";").flatMap((line) => {
        const [first, ...more] = split(line).map((member) => member.replace(/\s*(=|\{)[^]*$/, ""));
        const [, type, name] = first.match(/^([^]*\S)\s+(\w+)$/) ?? [];
        return type ? [name, ...more].map((member) => [member, type]) : [];
    });
}

function typeOf(native) {
    const [, container, inner] = native.match(/^std::(\w+)<([^]*)>$/) ?? [];
    if (!container) return plain[native] ?? (/int|size_t/.test(native) && /^(std::|int$)/.test(native) ? "number" : native);
    const [first, second] = split(inner);
    const element = typeOf(first);
    if (container === "optional") return `${element} | null`;
    if (container === "vector") return element.includes(" | ") ? `(${element})[]` : `${element}[]`;
    if (container === "array") return `[${Array(Number(second)).fill(element).join(", ")}]`;
    if (container === "map") return `Record<string, ${typeOf(second)}>`;
    throw new Error(`A record holds a type that the page does not know: ${native}`);
}

// At the separators that stand in no bracket and no text.
function split(text, separator = ",") {
    const parts = [""];
    let depth = 0;
    for (const [piece] of text.matchAll(/"(?:[^"\\]|\\.)*"|[^]/g)) {
        if ("<({".includes(piece)) depth++;
        if (">)}".includes(piece)) depth--;
        if (piece === separator && depth === 0) parts.push("");
        else parts[parts.length - 1] += piece;
    }
    return parts.map((part) => part.trim()).filter(Boolean);
}
