// Files that people attach: kept for three days, as the program tells them.

import { randomUUID } from "node:crypto";
import { Answer, bytes, refuse } from "../server/http.mjs";

const keptFor = 3 * 24 * 60 * 60 * 1000;
const largest = 100 * 1024 * 1024 + 64 * 1024; // sealing adds a little to 100 MB

const types = {
    png: "image/png",
    jpg: "image/jpeg",
    jpeg: "image/jpeg",
    gif: "image/gif",
    webp: "image/webp",
    mp4: "video/mp4",
    webm: "video/webm",
    mov: "video/quicktime",
    mp3: "audio/mpeg",
    wav: "audio/wav",
    ogg: "audio/ogg",
    pdf: "application/pdf",
    txt: "text/plain",
    zip: "application/zip",
};

/** What an upload leaves: `for` says who may read it, a conversation's two names or a channel. */
export function keepFile({ world, me, query, body }, readers) {
    if (!Buffer.isBuffer(body) || body.length === 0) refuse(400, "That file is empty.");
    if (body.length > largest) refuse(413, "Exceeded limit: files can be up to 100 MB.");
    const name = query.get("name") ?? refuse(400, "The file has no name.");
    const sealed = query.get("sealed") === "true";
    const type = sealed
        ? "application/octet-stream"
        : (types[name.split(".").at(-1).toLowerCase()] ?? "application/octet-stream");
    const file = { id: randomUUID(), name, type, size: body.length, by: me.username, readers, at: Date.now() };
    world.state.files[file.id] = file;
    world.keepFile(file.id, body);
    return fileLine(file);
}

export const fileLine = ({ id, name, type, size, at }) => ({
    id,
    name,
    type,
    size,
    image: type.startsWith("image/"),
    expired: at + keptFor < Date.now(),
});

/** The file's bytes, or the part of them that the request's Range header names. */
export function sendFile({ world, headers }, file) {
    const content = fileLine(file).expired ? null : world.file(file.id);
    if (!content) refuse(410, "That file has expired.");
    const range = /^bytes=(\d*)-(\d*)$/.exec(headers.range ?? "");
    if (!range || range[1] + range[2] === "") return bytes(content, file.type, { "accept-ranges": "bytes" });
    const last = content.length - 1;
    const from = range[1] === "" ? Math.max(0, content.length - Number(range[2])) : Number(range[1]);
    const to = range[1] === "" || range[2] === "" ? last : Math.min(last, Number(range[2]));
    if (from > to) return new Answer(416, { headers: { "content-range": `bytes */${content.length}` } });
    return new Answer(206, {
        type: file.type,
        body: content.subarray(from, to + 1),
        headers: { "accept-ranges": "bytes", "content-range": `bytes ${from}-${to}/${content.length}` },
    });
}
