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
    keyboard(find[0], "--sync", ...find.slice(1), "windowactivate", "--sync", "type", "--delay", "2", file);
    while (open()) {
        keyboard("key", "Return");
        const patience = Date.now() + 3000;
        await until(() => !open() || Date.now() > patience);
    }
}
