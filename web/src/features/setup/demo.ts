import type { DemoAnswers } from "@/bridge/demo";

export const answers: DemoAnswers = {
    setup_info: () => ({
        mode: "install",
        version: "0.36.2",
        defaultDir: "/home/mira/.local/share/Programs/Pexlo",
        existingDir: null,
        sizeMb: 6,
        quiet: false,
        relaunch: false,
    }),
    setup_install: () => null,
    setup_pick_folder: () => "/home/mira/Programs",
    setup_finish: () => null,
    uninstall_run: () => null,
};
