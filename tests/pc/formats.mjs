// The formats in which launchers and Wine keep things.

/** Steam's text format, from nested objects. */
export function vdf(section, indent = "") {
    return Object.entries(section)
        .map(([key, value]) =>
            typeof value === "object"
                ? `${indent}"${key}"\n${indent}{\n${vdf(value, `${indent}\t`)}${indent}}\n`
                : `${indent}"${key}"\t\t"${String(value).replace(/[\\"]/g, "\\$&")}"\n`,
        )
        .join("");
}

/** A registry as Wine writes it, from { key: { name: text or number } }; the name "" is a key's own value. */
export function registry(keys) {
    const escaped = (text) =>
        text
            .replace(/[\\"]/g, "\\$&")
            .replace(/[^\x20-\x7e]/g, (unit) => `\\x${unit.charCodeAt(0).toString(16).padStart(4, "0")}`);
    const value = (data) => (typeof data === "number" ? `dword:${data.toString(16).padStart(8, "0")}` : `"${escaped(data)}"`);
    return (
        "WINE REGISTRY Version 2\n" +
        Object.entries(keys)
            .map(
                ([key, values]) =>
                    `\n[${escaped(key)}] 1750000000\n` +
                    Object.entries(values)
                        .map(([name, data]) => `${name ? `"${escaped(name)}"` : "@"}=${value(data)}\n`)
                        .join(""),
            )
            .join("")
    );
}

/** Steam's binary memory of its apps, version 29: [{ id, name, type }]. */
export function appinfo(apps) {
    const names = ["appinfo", "appid", "common", "name", "type", "extended", "developer"];
    const key = (type, name) => Buffer.concat([Buffer.from([type]), u32(names.indexOf(name))]);
    const text = (name, value) => Buffer.concat([key(1, name), Buffer.from(`${value}\0`)]);
    const end = Buffer.from([8]);
    const entries = apps.map(({ id, name, type }) => {
        const values = Buffer.concat([
            key(0, "appinfo"),
            key(2, "appid"),
            u32(id),
            key(0, "common"),
            text("name", name),
            text("type", type),
            end,
            key(0, "extended"),
            text("developer", "Somebody"),
            end,
            end,
            end,
        ]);
        return Buffer.concat([u32(id), u32(60 + values.length), Buffer.alloc(60), values]);
    });
    const body = Buffer.concat([...entries, u32(0)]);
    const table = Buffer.alloc(8);
    table.writeBigInt64LE(BigInt(16 + body.length));
    return Buffer.concat([
        u32(0x07564429),
        u32(1),
        table,
        body,
        u32(names.length),
        Buffer.from(names.map((name) => `${name}\0`).join("")),
    ]);
}

function u32(number) {
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32LE(number);
    return bytes;
}
