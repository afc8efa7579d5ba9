// The system's own dialogs, which are no pages.

import { execFileSync } from "node:child_process";

import { until } from "./waiting.mjs";

// In the system's dialog with that title, by keyboard. It suggests names while somebody types, and the first Return may
// only take the suggestion; one too many would answer the page behind it.
export async function choose(pexlo, title, file) {
    const keyboard = (...command) =>
        execFileSync("xdotool", command, {
            env: { ...process.env, DISPLAY: pexlo.display },
            encoding: "utf8",
            stdio: "pipe",
        }).trim();
    const find = ["search", "--onlyvisible", "--name", `^${title}$`];
    const open = () => {
        try {
            return keyboard(...find) !== "";
        } catch {
            return false; // it finds nothing
        }
    };
    await until(open, `the dialog "${title}"`);
    // On a busy machine the suggestion that it takes may be the folder: then the name is typed anew.
    await until(async () => {
        keyboard(...find, "windowactivate", "--sync", "key", "ctrl+a", "type", "--delay", "2", file);
        for (const time of [3000, 10_000]) {
            keyboard("key", "Return");
            const end = Date.now() + time;
            await until(() => !open() || Date.now() > end);
            if (!open()) return true;
        }
    }, `the dialog to take ${file}`);
}
