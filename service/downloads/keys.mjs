// The keys that sign what the program downloads. They are made at the first start and lie beside the certificates.

import { createHash, createPrivateKey, generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { basename, dirname, join } from "node:path";

/** `update` signs updates and add-ons as the minisign tool would; `shop` gives plain Ed25519 signatures. */
export function signingKeysIn(directory) {
    const update = keyIn(directory, "update", (key) => {
        const id = randomBytes(8);
        const line = Buffer.concat([Buffer.from("Ed"), id, key]).toString("base64");
        return `untrusted comment: minisign public key ${Buffer.from(id).reverse().toString("hex").toUpperCase()}\n${line}\n`;
    });
    const id = Buffer.from(update.publicText.split("\n")[1], "base64").subarray(2, 10);
    const shop = keyIn(directory, "shop", (key) => `${key.toString("base64")}\n`);
    return {
        update: {
            publicFile: update.publicFile,
            sign: (content, file, time) => minisign(update.secret, id, content, file, time),
        },
        shop: { publicFile: shop.publicFile, sign: (content) => sign(null, content, shop.secret) },
    };
}

/** The settings with which the program trusts the service whose certificate lies in that file. */
export function trustSettings(ca) {
    const settings = { PEXLO_SERVICE_CA: ca };
    for (const name of ["update", "shop"]) {
        const file = join(dirname(ca), `${name}.pub`);
        if (existsSync(file)) settings[`PEXLO_${name.toUpperCase()}_KEY`] = readFileSync(file, "utf8");
    }
    return settings;
}

function keyIn(directory, name, written) {
    const secretFile = join(directory, `${name}-key.pem`);
    const publicFile = join(directory, `${name}.pub`);
    if (!existsSync(secretFile) || !existsSync(publicFile)) {
        const { privateKey, publicKey } = generateKeyPairSync("ed25519");
        writeFileSync(secretFile, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600 });
        writeFileSync(publicFile, written(publicKey.export({ type: "spki", format: "der" }).subarray(-32)));
    }
    return { secret: createPrivateKey(readFileSync(secretFile)), publicFile, publicText: readFileSync(publicFile, "utf8") };
}

/** The text of a signature file. */
function minisign(secret, id, content, file, time = Math.floor(Date.now() / 1000)) {
    const signature = sign(null, createHash("blake2b512").update(content).digest(), secret);
    const comment = `timestamp:${time}\tfile:${basename(file)}\thashed`;
    return [
        "untrusted comment: signature from the Pexlo service on this machine",
        Buffer.concat([Buffer.from("ED"), id, signature]).toString("base64"),
        `trusted comment: ${comment}`,
        sign(null, Buffer.concat([signature, Buffer.from(comment)]), secret).toString("base64"),
        "",
    ].join("\n");
}
