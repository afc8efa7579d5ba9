// The program's next version, when somebody offers one.

import { readFileSync } from "node:fs";
import { anyone, bytes, refuse } from "../server/http.mjs";

export const updates = {
    "GET A/updates/latest.json": anyone(({ world }) => world.passing.update?.offer),
    "GET A/updates/files/{name}": anyone(({ world, path }) => {
        const { name, content } = world.passing.update ?? {};
        return name === path.name ? bytes(content, "application/octet-stream") : refuse(404, "There is no such version.");
    }),
};

/**
 * Offers `file` as that version, signed here unless `signature` is the text of a signature file; `signedAt` is in unix
 * seconds. No file: none.
 */
export function publishUpdate(world, { version, file, signature, signedAt }) {
    world.passing.update = null;
    if (!file) return null;
    const [name, content] = [`pexlo-${version}`, readFileSync(file)];
    const offer = {
        version,
        url: `${world.origin}/api/v1/desktop/updates/files/${name}`,
        signature: Buffer.from(signature ?? world.signingKeys.update.sign(content, name, signedAt)).toString("base64"),
    };
    world.passing.update = { name, content, offer };
    return offer;
}
