import { invoke, type ModuleView, type Settings } from "@/bridge";
import { go, readProgram, settingUp, tellFailure } from "@/store";

/** Ends the first steps: keeps the choices, gets the add-ons, and opens the library. */
export async function finish(
    choices: Partial<Settings>,
    wanted: ModuleView[],
    install: (module: ModuleView) => Promise<unknown>,
) {
    settingUp.value = true;
    try {
        await invoke("settings_set", { settings: { onboarded: true, ...choices } });
        for (const module of [...wanted]) await install(module);
        await readProgram();
        go("library");
    } catch (failure) {
        tellFailure(failure, "Could not save that.");
    }
    settingUp.value = false;
}
