// The video programs that the recorder fetches. On Linux they are the distribution's: the archive holds two scripts
// that hand over to them. The program knows the archive's digest, so it must come out as the same bytes every time.

import { anyone, bytes, refuse } from "../server/http.mjs";

export const encoderArchive = zip(
    ["ffmpeg", "ffprobe"].map((name) => [`bin/${name}`, `#!/bin/sh\nexec /usr/bin/${name} "$@"\n`]),
);

export const components = {
    "GET A/modules/components/{file}": anyone(({ path }) =>
        path.file === "ffmpeg-linux.zip" ? bytes(encoderArchive, "application/zip") : refuse(404, "There is no such component."),
    ),
};

/** Nothing is compressed, and every file is of the first of January 1980. */
function zip(files) {
    const entries = [];
    const directory = [];
    let offset = 0;
    for (const [name, text] of files) {
        const content = Buffer.from(text);
        const facts = [u16(10, 0, 0, 0, 0x21), u32(crc32(content), content.length, content.length), u16(name.length, 0)];
        const entry = Buffer.concat([u32(0x04034b50), ...facts, Buffer.from(name), content]);
        directory.push(u32(0x02014b50), u16(10), ...facts, u16(0, 0, 0), u32(0, offset), Buffer.from(name));
        entries.push(entry);
        offset += entry.length;
    }
    const listing = Buffer.concat(directory);
    return Buffer.concat([
        ...entries,
        listing,
        u32(0x06054b50),
        u16(0, 0, files.length, files.length),
        u32(listing.length, offset),
        u16(0),
    ]);
}

function u16(...numbers) {
    return Buffer.from(Uint16Array.from(numbers).buffer);
}

function u32(...numbers) {
    return Buffer.from(Uint32Array.from(numbers).buffer);
}

function crc32(content) {
    let sum = ~0;
    for (const byte of content) {
        sum ^= byte;
        for (let bit = 0; bit < 8; bit++) sum = (sum >>> 1) ^ (sum & 1 ? 0xedb88320 : 0);
    }
    return ~sum;
}
