import { watch } from "vue";
import { invoke, type ModuleView, type Settings } from "@/bridge";
import { go, paired, readProgram, settingUp, tellFailure } from "@/store";
import { settingUpServers } from "../modules/installing";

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
        await serversSetUp();
        await readProgram();
        go("library");
    } catch (failure) {
        tellFailure(failure, "Could not save that.");
    }
    settingUp.value = false;
}

/** Their question belongs to the first steps: it would cover the library as soon as that appears. */
async function serversSetUp() {
    const asked = () => paired.value && settingUpServers.value;
    if (asked()) await new Promise<void>((done) => watch(asked, () => done(), { once: true }));
}
