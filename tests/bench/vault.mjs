// What a large vault leaves behind in memory, and whether looking at a browser costs more with a large page.
import { readFileSync } from "node:fs";
import { setTimeout as wait } from "node:timers/promises";

import { startService } from "../../service/service.mjs";
import { openDesk, until } from "../driver.mjs";
import { master, openBrowser, startWithVault } from "../vault.mjs";

export async function measure() {
    const [desk, service] = await Promise.all([openDesk({ keyring: true }), startService()]);
    const data = `${desk.folder}/home`;
    let { pexlo, main } = await startWithVault({ desk, service, data, as: "mira" });
    let browser;
    try {
        await main.invoke("vault_create", { password: master });
        const entries = Array.from({ length: 5000 }, (_, i) => ({
            title: `Login ${i}`,
            url: `site${i}.example`,
            username: `mira${i}@mail.example`,
            password: `password number ${i}`,
        }));
        await main.invoke("vault_import", { entries });
        await pexlo.stop();
        ({ pexlo, main } = await startWithVault({ desk, service, data }));

        await wait(8000); // what a start leaves to do
        const locked = resident(pexlo.pid);
        await main.invoke("vault_unlock", { password: master });
        await main.invoke("vault_list", { query: "" });
        await main.invoke("vault_lock");
        const afterwards = resident(pexlo.pid);

        await main.invoke("vault_unlock", { password: master });
        const rows = (path) => (path.endsWith("large") ? 4000 : 1);
        browser = await openBrowser(
            desk,
            (_, path) => "<input><input type=password>" + "<p><b>a</b><i>b</i><a href=#>c</a>".repeat(rows(path)),
        );
        const poll = async (address) => {
            await browser.visit(address);
            await until(async () => (await pexlo.windows()).includes("vault-fill"), "the offer");
            await (await pexlo.window("vault-fill")).invoke("vault_fill_close").catch(() => {});
            await wait(10_000); // the browser builds its tree of the page
            const used = () => processorTime(pexlo.pid) + processorTime(browser.pid);
            const before = used();
            await wait(15_000);
            return (used() - before) / 10;
        };
        const [large, small] = [await poll("site1.example/login/large"), await poll("site2.example/login/small")];

        const ratio = (name, own, yardstick, unit, limit) => ({
            name,
            value: own / yardstick,
            unit: "times",
            limit,
            note: `${own.toFixed(0)} and ${yardstick.toFixed(0)} ${unit}`,
        });
        return [
            ratio("vault: memory after locking, to before unlocking", afterwards, locked, "MB", "1.05 times"),
            ratio("vault: poll of 16,000 elements, to a small page's", large, small, "ms", "2 times"),
        ];
    } finally {
        await browser?.close();
        await pexlo.stop();
        await Promise.all([desk.close(), service.stop()]);
    }
}

const resident = (pid) => readFileSync(`/proc/${pid}/status`, "utf8").match(/^VmRSS:\s+(\d+)/m)[1] / 1024;

function processorTime(pid) {
    const facts = readFileSync(`/proc/${pid}/stat`, "utf8")
        .replace(/^.*\) /, "")
        .split(" ");
    return (Number(facts[11]) + Number(facts[12])) * 10;
}
