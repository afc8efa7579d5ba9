// How long an add-on's script takes to arrive, beside the very same bytes as a script of the page.

import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";

import { startService } from "../../service/service.mjs";
import { start } from "../driver.mjs";

const assets = `${process.env.PEXLO_BUILD ?? fileURLToPath(new URL("../../build", import.meta.url))}/page/assets`;

export async function measure() {
    const name = readdirSync(assets).find((name) => /^libraries-.*\.js$/.test(name));
    const content = readFileSync(`${assets}/${name}`);
    const service = await startService();
    const pexlo = await start({ service });
    try {
        const main = await pexlo.window("main");
        service.peer.push({ type: "module", id: "large", files: { "index.js": content } });
        await main.invoke("module_install", { id: "large" });
        await main.page.waitForNetworkIdle();
        const [own, module] = await main.evaluate(medians, [`./assets/${name}`, "http://pexlo-module.localhost/large/index.js"]);
        const note = `${module.toFixed(1)} ms beside ${own.toFixed(1)} ms, ${Math.round(content.length / 1000)} kB`;
        return [
            { name: "an add-on's script beside one of the page", value: module / own, unit: "times", limit: "2 times", note },
        ];
    } finally {
        await pexlo.stop();
        await service.stop();
    }
}

// In turns, and under a new address each time. As plain scripts both are fetched and parsed, and neither runs.
async function medians(addresses) {
    document.body.replaceChildren(); // Drawing the page, or reporting that a script did not run, would drown both figures.
    addEventListener("error", (event) => event.preventDefault());
    const times = addresses.map(() => []);
    for (let round = 0; round < 41; round++) {
        for (const [i, address] of addresses.entries()) {
            const began = performance.now();
            await new Promise((onload, onerror) =>
                document.head.append(
                    Object.assign(document.createElement("script"), { src: `${address}?v=${round}`, onload, onerror }),
                ),
            );
            times[i].push(performance.now() - began);
        }
    }
    return times.map((all) => all.sort((a, b) => a - b)[all.length >> 1]);
}
