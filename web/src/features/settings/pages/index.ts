// The pages of the settings, in the order in which they are listed.

import {
    Accessibility,
    AppWindow,
    AudioLines,
    Bell,
    Camera,
    Code,
    Gamepad2,
    Gift,
    Globe,
    Keyboard,
    KeySquare,
    Layers,
    Link2,
    Mic,
    MonitorSmartphone,
    MonitorUp,
    Palette,
    Shield,
    Sparkles,
    UserRound,
} from "lucide-vue-next";
import { computed, type Component } from "vue";
import type { PrefGroup } from "@/prefs";
import { loadedModules, modules } from "@/store";
import { moduleIcon } from "../../modules/about";
import type { SettingsSection } from "../setting";
import { keys } from "./keys";
import { accessibility, language, noteLooks, notesWhen, online } from "./looks";
import { inGames, panel, talking } from "./overlay";
import { developer, kept, play, shopFolder, start, version, whatsNew } from "./program";
import { privacy, screen } from "./sharing";
import { eachSound, typing, voiceChannels } from "./sounds";
import { camera, microphone, processing, speakers } from "./voice";
import { email, epic, gifts, newKeys, password, payments, phone, plan, recoveryKey, STORES, thisPc } from "./you";

export interface SettingsPage {
    id: string;
    name: string;
    icon: Component;
    /** What else people may type to find it. */
    words?: string;
    /** Everything on it that has a label. */
    sections?: SettingsSection[];
    /** Its view, where rows and their controls are not all. */
    load?: () => Promise<{ default: Component }>;
    /** An add-on's, which is there already. */
    component?: Component;
    /** The stored group that goes back to its defaults from here. */
    group?: PrefGroup;
}

export const PAGES: { title: string; pages: SettingsPage[] }[] = [
    {
        title: "You",
        pages: [
            {
                id: "account",
                name: "My account",
                icon: UserRound,
                words: "name picture avatar bio about you where you live location pronouns",
                sections: [{ settings: [email, password] }],
                load: () => import("../../account/AccountPage.vue"),
            },
            {
                id: "devices",
                name: "Devices",
                icon: MonitorSmartphone,
                words: "phone TV sessions sign out unlink this PC",
                sections: [thisPc],
                load: () => import("../../account/DevicesPage.vue"),
            },
            {
                id: "libraries",
                name: "Linked accounts",
                icon: Link2,
                words: "libraries import",
                sections: [{ settings: [...STORES.map(({ setting }) => setting), epic] }],
                load: () => import("../../account/LibrariesPage.vue"),
            },
            {
                id: "privacy",
                name: "Privacy",
                icon: Shield,
                sections: privacy,
                group: "privacy",
            },
            {
                id: "encryption",
                name: "Encryption",
                icon: KeySquare,
                words: "recovery key messages keys",
                sections: [{ settings: [recoveryKey] }, phone, newKeys],
                load: () => import("./EncryptionPage.vue"),
            },
            {
                id: "membership",
                name: "Membership",
                icon: Sparkles,
                words: "premium plus max plan",
                sections: [{ settings: [plan, payments] }],
                load: () => import("../../premium/MembershipPage.vue"),
            },
            {
                id: "gifts",
                name: "Gifts",
                icon: Gift,
                words: "give redeem code",
                sections: [gifts],
                load: () => import("../../premium/GiftsPage.vue"),
            },
        ],
    },
    {
        title: "Pexlo",
        pages: [
            {
                id: "appearance",
                name: "Appearance",
                icon: Palette,
                words: "theme colours dark accent",
                sections: [online],
                load: () => import("./AppearancePage.vue"),
                group: "appearance",
            },
            { id: "accessibility", name: "Accessibility", icon: Accessibility, sections: accessibility, group: "accessibility" },
            { id: "language", name: "Language and time", icon: Globe, sections: language, group: "language" },
            {
                id: "notifications",
                name: "Notifications",
                icon: Bell,
                words: "toast popup message friend",
                sections: [notesWhen, noteLooks],
                load: () => import("./NotificationsPage.vue"),
                group: "notifications",
            },
            {
                id: "sounds",
                name: "Sounds",
                icon: AudioLines,
                words: "typing volume speech",
                sections: [voiceChannels, eachSound, typing],
                load: () => import("./SoundsPage.vue"),
            },
            {
                id: "keys",
                name: "Key bindings",
                icon: Keyboard,
                words: "shortcuts hotkeys",
                sections: keys,
                load: () => import("./KeysPage.vue"),
            },
            {
                id: "program",
                name: "Start and updates",
                icon: AppWindow,
                words: "version what's new tray autostart data conversations forget",
                sections: [start, { settings: [version, whatsNew] }, kept],
                load: () => import("./ProgramPage.vue"),
            },
        ],
    },
    {
        title: "Playing",
        pages: [
            {
                id: "activity",
                name: "Games and activity",
                icon: Gamepad2,
                words: "add a game rate store shop folder history",
                sections: [play, { settings: [shopFolder] }],
                load: () => import("./ActivityPage.vue"),
            },
            {
                id: "overlay",
                name: "Overlay",
                icon: Layers,
                words: "in-game panel who is talking",
                sections: [inGames, talking, panel],
                load: () => import("./OverlayPage.vue"),
            },
        ],
    },
    {
        title: "Voice and video",
        pages: [
            {
                id: "voice",
                name: "Voice",
                icon: Mic,
                words: "microphone noise speaker input output push-to-talk",
                sections: [microphone, processing, speakers],
                load: () => import("./VoicePage.vue"),
            },
            {
                id: "camera",
                name: "Camera",
                icon: Camera,
                words: "webcam video mirror",
                sections: [camera],
                load: () => import("./CameraPage.vue"),
                group: "camera",
            },
            { id: "screen", name: "Screen share", icon: MonitorUp, sections: screen, group: "screen" },
        ],
    },
    { title: "More", pages: [{ id: "developer", name: "Developer", icon: Code, sections: developer, group: "developer" }] },
];

/** Those above, then one for each add-on that brings settings. */
export const allPages = computed(() => {
    const pages = modules.installed.flatMap((module): SettingsPage[] => {
        const { id, name } = module;
        const component = loadedModules.get(id)?.Settings;
        return component ? [{ id: `module:${id}`, name, icon: moduleIcon(module), component }] : [];
    });
    return [...PAGES, { title: "Add-ons", pages }];
});
