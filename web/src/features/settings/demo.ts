import type { E2eStatus, OverlaySettings } from "@/bridge";
import { emit, type DemoAnswers } from "@/bridge/demo";
import { ago, app, demoState, games, keyOf } from "@/bridge/demo/world";
import { codeOf } from "../pairing/demo";

const KEY_ROWS =
    "1fd057f 1051541 1756c5d 175e85d 174135d 1050641 1fd557f e200 19c1c2f 140b769 1461035 1c1664d 75c48 1a12b3a 4e3742 3a698d 1b4d7f7 12f19 1fcef58 1054117 17575f7 174bb47 1748dda 10596cf 1fd751d";

const keys: E2eStatus = { state: "ready", recoveryPending: demoState !== "full", offerPhone: false, generation: 1 };

let overlay: OverlaySettings = {
    enabled: true,
    voice: true,
    side: "left",
    place: "top",
    size: "normal",
    names: true,
    onlySpeaking: false,
    opacity: 90,
    panel: true,
    panelKey: "Alt+M",
    voiceAt: null,
    notesAt: null,
};

const hidden = new Set<string>();
let folder = "C:\\Pexlo Games";

export const answers: DemoAnswers = {
    e2e_status: () => keys,
    e2e_recovery_key: () => ({ key: "4F7KQ2QDMX3C7HJRW3TN5VBLZ6YEAU2P", qr: codeOf(KEY_ROWS) }),
    e2e_confirm_recovery() {
        keys.recoveryPending = false;
        emit("e2e:changed");
        return null;
    },
    e2e_reset: () => Object.assign(keys, { recoveryPending: true, generation: keys.generation + 1 }),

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
