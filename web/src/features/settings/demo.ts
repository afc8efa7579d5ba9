import type { OverlaySettings } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { ago, app, games, keyOf } from "@/bridge/demo/world";
import { DEFAULT_OVERLAY } from "../overlay/settings";

let overlay: OverlaySettings = { ...DEFAULT_OVERLAY, enabled: true };

const hidden = new Set<string>();
let folder = "C:\\Pexlo Games";

export const answers: DemoAnswers = {
    overlay_settings: () => ({ settings: overlay, keyError: null }),
    overlay_settings_set({ settings }) {
        overlay = settings;
        return { settings, keyError: settings.panelKey === "Ctrl+C" ? "Another program holds this key." : null };
    },

    activity_state: () => ({
        playing: app.playing,
        history: games
            .filter(({ source, played }) => source && played !== null)
            .sort((a, b) => a.played! - b.played!)
            .slice(0, 300)
            .map((game) => ({
                key: keyOf(game),
                name: game.title,
                source: game.source!,
                minutes: game.minutes,
                lastPlayedAt: Date.parse(ago(game.played! * 24 * 60)) / 1000,
                showPlaying: !hidden.has(keyOf(game)),
            })),
    }),
    activity_show({ key, on }) {
        if (on) hidden.delete(key);
        else hidden.add(key);
        return null;
    },
    programs_running: () => [
        { exe: "paintbox.exe", name: "Paintbox", path: "C:\\Tools\\Paintbox\\paintbox.exe" },
        { exe: "lanterns-win64.exe", name: "Lanterns", path: "D:\\Games\\Lanterns\\lanterns-win64.exe" },
        { exe: "tinyharbor.exe", name: "Tiny Harbor", path: "D:\\Games\\Tiny Harbor\\tinyharbor.exe" },
    ],
    game_add_manual({ name }) {
        if (!/[\p{L}\p{N}]/u.test(name)) throw "said:Give the game a name with letters or digits in it.";
        return null;
    },
    shop_folder: () => folder,
    shop_pick_folder: () => (folder = "D:\\Games\\Pexlo"),
};
