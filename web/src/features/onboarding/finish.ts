import { invoke, type ModuleView, type SettingsChange } from "@/bridge";
import { go, readProgram, tellFailure } from "@/store";

/** Ends the first steps: keeps the choices, gets the add-ons, and opens the library. */
export async function finish(choices: SettingsChange, wanted: ModuleView[], install: (module: ModuleView) => Promise<unknown>) {
    try {
        // Not through the store: the window would go on to the library before the add-ons are here.
        await invoke("settings_set", { settings: { onboarded: true, ...choices } });
    } catch (failure) {
        return tellFailure(failure, "Could not save that.");
    }
    for (const module of [...wanted]) await install(module);
    await readProgram();
    go("library");
}
