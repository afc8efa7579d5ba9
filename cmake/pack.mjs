// Packs a folder into one file: node pack.mjs FOLDER FILE
// For each file: the length of its path, the path, the length of its content and the content, compressed with
// brotli. Lengths are 32 bits, little-endian. Under the empty path: the scripts' digests, as a content policy names them.
import { createHash } from "node:crypto";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, relative, sep } from "node:path";
import { brotliCompressSync, constants } from "node:zlib";

const [folder, target] = process.argv.slice(2);
const parts = [],
    digests = [];
for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = join(entry.parentPath ?? entry.path, entry.name);
    const content = readFileSync(file);
    pack("/" + relative(folder, file).split(sep).join("/"), content);
    if (file.endsWith(".js")) digests.push(`'sha256-${createHash("sha256").update(content).digest("base64")}'`);
}
pack("", Buffer.from(digests.join(" ")));
writeFileSync(target, Buffer.concat(parts));

function pack(path, content) {
    add(Buffer.from(path));
    add(
        brotliCompressSync(content, {
            params: { [constants.BROTLI_PARAM_QUALITY]: 9, [constants.BROTLI_PARAM_SIZE_HINT]: content.length },
        }),
    );
}

function add(bytes) {
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    parts.push(length, bytes);
}
