// What a studio does: cuts a game's files into sealed pieces and signs for them. See docs/shop.md.

import { createCipheriv, createHash, createHmac, generateKeyPairSync, hkdfSync, randomBytes, sign } from "node:crypto";

const PIECE = 1 << 20;
const BLOCK = 128 << 10;

export const digestOf = (content) => createHash("sha256").update(content).digest("hex");

export function signingKey() {
    const { privateKey, publicKey } = generateKeyPairSync("ed25519");
    return {
        key: publicKey.export({ type: "spki", format: "der" }).subarray(-32).toString("base64"),
        sign: (content) => sign(null, content, privateKey),
    };
}

/** The manifest's entries for files that are given by their paths. Their pieces go into the map, by id. */
export function cutIntoPieces(files, key, pieces, compress = plainFrame) {
    const [naming, sealing] = ["name", "seal"].map((use) =>
        Buffer.from(hkdfSync("sha256", key, "", `pexlo-store-${use}-v1`, 32)),
    );
    return Object.entries(files).map(([path, given]) => {
        const content = Buffer.isBuffer(given) ? given : Buffer.from(given);
        const chunks = [];
        for (let at = 0; at < content.length; at += PIECE) {
            const part = content.subarray(at, at + PIECE);
            const id = createHmac("sha256", naming).update(part).digest("hex");
            pieces.set(id, seal(sealing, Buffer.from(id, "hex"), compress(part)));
            chunks.push({ id, size: part.length, stored: pieces.get(id).length });
        }
        return { path, size: content.length, sha256: digestOf(content), chunks };
    });
}

function seal(key, bound, content) {
    const nonce = randomBytes(12);
    const cipher = createCipheriv("chacha20-poly1305", key, nonce, { authTagLength: 16 }).setAAD(bound);
    return Buffer.concat([nonce, cipher.update(content), cipher.final(), cipher.getAuthTag()]);
}

/** Node has no Zstandard: this is a frame of that format whose blocks are stored as they are. */
function plainFrame(content) {
    const parts = [Buffer.from([0x28, 0xb5, 0x2f, 0xfd, 0, 0x38])]; // no size, no checksum, a window of one block
    for (let at = 0; at < content.length; at += BLOCK) {
        const block = content.subarray(at, at + BLOCK);
        const header = Buffer.alloc(3);
        header.writeUIntLE((block.length << 3) | (at + BLOCK >= content.length ? 1 : 0), 0, 3);
        parts.push(header, block);
    }
    return Buffer.concat(parts);
}
