import type { ModuleView } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";

const offered: ModuleView[] = [
    module("community", "Servers", "Servers for you and your friends", 3_400_000),
    module("clips", "Clips", "Keep the best moments of a game", 1_260_000),
    module("vault", "Password Vault", "A password manager that stays on this PC", 780_000),
    module("notes", "Notes", "Small notes that float above a game: builds, bosses, shopping lists", 210_000),
    {
        ...module("rig", "Rig", "Temperatures, fans and frame times in one place. It needs a newer Pexlo.", 920_000),
        compatible: false,
    },
];

function module(id: string, name: string, description: string, size: number): ModuleView {
    return {
        id,
        name,
        description,
        icon: id === "notes" ? "notebook-pen" : "",
        version: "1.4.0",
        installed: null,
        update: false,
        size,
        compatible: true,
        needs: [],
        elsewhere: false,
    };
}

export const answers: DemoAnswers = {
    module_catalog: () => offered,
    module_installed: () => offered.filter(({ installed }) => installed),
    async module_install({ id }) {
        const module = offered.find((one) => one.id === id);
        if (!module) throw "rejected:404";
        for (let part = 0; part <= 20; part++) {
            emit("module:progress", { id, received: (module.size * part) / 20, total: module.size });
            await new Promise((resolve) => setTimeout(resolve, 60));
        }
        module.installed = module.version;
        emit("modules:changed");
        return null;
    },
    module_remove({ id }) {
        Object.assign(offered.find((one) => one.id === id) ?? {}, { installed: null });
        emit("modules:changed");
        return null;
    },
};
