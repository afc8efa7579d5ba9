// Add-ons for the program: every folder in modules/ is packed, signed and offered.

import { createHash, createPrivateKey, generateKeyPairSync, randomBytes, sign } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { anyone, bytes, refuse } from "../server/http.mjs";

const folder = fileURLToPath(new URL("../modules", import.meta.url));

export const modules = {
    "GET A/modules/catalog.json": anyone(({ world }) => ({
        modules: world.packages.filter(({ staff }) => !staff).map(entryLine),
    })),
    "GET A/modules/files/{file}": anyone(({ world, path }) => packageFile(world, path.file, false)),
    "GET A/app/modules": ({ me }) => ({ modules: me.modules.map((id) => ({ id })) }),
    "PUT A/app/modules/{id}": turnOn,
    "GET A/app/modules/staff": ({ world, me }) => ({
        modules: me.staff ? world.packages.filter(({ staff }) => staff).map(entryLine) : [],
    }),
    "GET A/app/modules/staff/files/{file}": ({ world, me, path }) =>
        me.staff ? packageFile(world, path.file, true) : refuse(404, "There is no such module."),
    // No newer program than the one that asks.
    "GET A/updates/latest.json": anyone(() => undefined),
};

const entryLine = ({ content, staff, ...entry }) => entry;

function packageFile(world, file, staff) {
    const found =
        world.packages.find((one) => one.file === file && one.staff === staff) ?? refuse(404, "There is no such module.");
    return bytes(found.content, "application/octet-stream");
}

function turnOn({ world, me, path }) {
    if (!world.packages.some(({ id }) => id === path.id)) refuse(404, "There is no such module.");
    if (!me.modules.includes(path.id)) me.modules.push(path.id);
}

/** Packs every module; `key` signs them, and the program has to trust its public half. */
export function packModules(key) {
    if (!existsSync(folder)) return [];
    return readdirSync(folder)
        .sort()
        .map((id) => {
            const { staff = false, description, ...about } = JSON.parse(readFileSync(join(folder, id, "module.json"), "utf8"));
            const files = readdirSync(join(folder, id))
                .filter((name) => name !== "module.json")
                .map((name) => [name, readFileSync(join(folder, id, name)).toString("base64")]);
            const content = Buffer.from(JSON.stringify({ format: 1, id, ...about, files: Object.fromEntries(files) }));
            const file = `${id}-${about.version}.pmod`;
            return {
                id,
                description,
                ...about,
                size: content.length,
                sha256: createHash("sha256").update(content).digest("hex"),
                file,
                signature: Buffer.from(key.sign(content, file)).toString("base64"),
                staff,
                content,
            };
        });
}

/** A key in minisign's form, kept in a folder; `publicFile` is what `minisign -V -p` and the program take. */
export function signingKeyIn(directory) {
    const secretFile = join(directory, "modules-key.pem");
    const publicFile = join(directory, "modules.pub");
    if (!existsSync(secretFile)) {
        const { privateKey, publicKey } = generateKeyPairSync("ed25519");
        const id = randomBytes(8);
        const raw = publicKey.export({ type: "spki", format: "der" }).subarray(-32);
        writeFileSync(secretFile, privateKey.export({ type: "pkcs8", format: "pem" }), { mode: 0o600 });
        writeFileSync(
            publicFile,
            `untrusted comment: minisign public key ${Buffer.from(id).reverse().toString("hex").toUpperCase()}\n${Buffer.concat([Buffer.from("Ed"), id, raw]).toString("base64")}\n`,
        );
    }
    const secret = createPrivateKey(readFileSync(secretFile));
    const id = Buffer.from(readFileSync(publicFile, "utf8").split("\n")[1], "base64").subarray(2, 10);
    return {
        publicFile,
        sign(content, file) {
            const signature = sign(null, createHash("blake2b512").update(content).digest(), secret);
            const comment = `timestamp:${Math.floor(Date.now() / 1000)}\tfile:${basename(file)}\thashed`;
            const whole = sign(null, Buffer.concat([signature, Buffer.from(comment)]), secret);
            return [
                "untrusted comment: signature from the Pexlo service on this machine",
                Buffer.concat([Buffer.from("ED"), id, signature]).toString("base64"),
                `trusted comment: ${comment}`,
                whole.toString("base64"),
                "",
            ].join("\n");
        },
    };
}
