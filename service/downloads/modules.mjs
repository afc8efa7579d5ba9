// Add-ons for the program: every folder in modules/ is packed, signed and offered, as it is at that moment.

import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { anyone, bytes, refuse } from "../server/http.mjs";

const folder = fileURLToPath(new URL("../modules", import.meta.url));

export const modules = {
    "GET A/modules/catalog.json": anyone(({ world }) => ({ modules: offers(world, false).map(({ entry }) => entry) })),
    "GET A/modules/files/{file}": anyone(({ world, path }) => packageFile(offers(world, false), path.file)),
    "GET A/app/modules": ({ me }) => ({ modules: me.modules.map((id) => ({ id })) }),
    "PUT A/app/modules/{id}": turnOn,
    "GET A/app/modules/staff": ({ world, me }) => ({ modules: me.staff ? offers(world, true).map(({ entry }) => entry) : [] }),
    "GET A/app/modules/staff/files/{file}": ({ world, me, path }) => packageFile(me.staff ? offers(world, true) : [], path.file),
};

/**
 * Offers an add-on that has no folder, or another state of one that has: `files` are texts by name, the rest is as in
 * module.json. `entry` changes what the catalogue says of it, `withdrawn` takes it off. Gives the catalogue's entry.
 */
export function publishModule(world, { id, ...changes }) {
    world.passing.modules.set(id, changes);
    return pack(world, id).entry;
}

function offers(world, staff) {
    const ids = new Set([...readdirSync(folder), ...world.passing.modules.keys()]);
    return [...ids]
        .sort()
        .filter((id) => !world.passing.modules.get(id)?.withdrawn)
        .map((id) => pack(world, id))
        .filter((offer) => offer.staff === staff);
}

function packageFile(offered, file) {
    const found = offered.find(({ entry }) => entry.file === file) ?? refuse(404, "There is no such module.");
    return bytes(found.content, "application/octet-stream");
}

function turnOn({ world, me, path }) {
    if (!offers(world, false).some(({ entry }) => entry.id === path.id)) refuse(404, "There is no such module.");
    if (!me.modules.includes(path.id)) me.modules.push(path.id);
}

function filesOf(id) {
    const names = readdirSync(folder).includes(id) ? readdirSync(join(folder, id)) : [];
    return Object.fromEntries(names.map((name) => [name, readFileSync(join(folder, id, name))]));
}

function pack(world, id) {
    const { files: newFiles, entry, withdrawn, ...changes } = world.passing.modules.get(id) ?? {};
    const { "module.json": facts = "{}", ...files } = { ...filesOf(id), ...newFiles };
    const { staff = false, description = "", ...about } = { name: id, version: "1.0.0", ...JSON.parse(facts), ...changes };
    const encoded = Object.entries(files).map(([name, content]) => [name, Buffer.from(content).toString("base64")]);
    const content = Buffer.from(JSON.stringify({ format: 1, id, ...about, files: Object.fromEntries(encoded) }));
    const file = `${id}-${about.version}.pmod`;
    const sha256 = createHash("sha256").update(content).digest("hex");
    const signature = Buffer.from(world.signingKeys.update.sign(content, file)).toString("base64");
    return { staff, content, entry: { id, description, ...about, size: content.length, sha256, file, signature, ...entry } };
}
