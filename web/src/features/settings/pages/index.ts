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
import { computed, ref, type Component } from "vue";
import type { SettingsChange } from "@/bridge";
import type { PrefGroup } from "@/prefs";
import { go, loadedModules, modules } from "@/store";
import { moduleIcon } from "../../modules/about";
import type { SettingsSection } from "../setting";
import { accessibility, language } from "./looks";
import { developer, privacy, screen } from "./sharing";

export interface SettingsPage {
    id: string;
    name: string;
    icon: Component;
    /** What else people may type to find it. */
    words?: string;
    /** Described settings; a page with controls of its own has a view instead. */
    sections?: SettingsSection[];
    load?: () => Promise<{ default: Component }>;
    /** An add-on's, which is there already. */
    component?: Component;
    /** The stored group that goes back to its defaults from here. */
    group?: PrefGroup;
    /** Those of its rows that the program itself keeps, as they are at first. */
    defaults?: SettingsChange;
}

export const PAGES: { title: string; pages: SettingsPage[] }[] = [
    {
        title: "You",
        pages: [
            {
                id: "account",
                name: "My account",
                icon: UserRound,
                words: "name picture avatar e-mail password bio location pronouns",
                load: () => import("../../account/AccountPage.vue"),
            },
            {
                id: "devices",
                name: "Devices",
                icon: MonitorSmartphone,
                words: "phone TV sessions sign out unlink this PC",
                load: () => import("../../account/DevicesPage.vue"),
            },
            {
                id: "libraries",
                name: "Linked accounts",
                icon: Link2,
                words: "Steam Epic Games libraries import",
                load: () => import("../../account/LibrariesPage.vue"),
            },
            {
                id: "privacy",
                name: "Privacy",
                icon: Shield,
                sections: privacy,
                group: "privacy",
                defaults: { sharePresence: true, discordPresence: false, phoneRemote: false, vaultFill: true },
            },
            {
                id: "encryption",
                name: "Encryption",
                icon: KeySquare,
                words: "recovery key messages keys",
                load: () => import("./EncryptionPage.vue"),
            },
            {
                id: "membership",
                name: "Membership",
                icon: Sparkles,
                words: "premium plus max plan",
                load: () => import("../../premium/MembershipPage.vue"),
            },
            {
                id: "gifts",
                name: "Gifts",
                icon: Gift,
                words: "give redeem code",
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
                load: () => import("./NotificationsPage.vue"),
                group: "notifications",
                defaults: { friendToasts: true, messageToasts: true },
            },
            {
                id: "sounds",
                name: "Sounds",
                icon: AudioLines,
                words: "typing volume speech",
                load: () => import("./SoundsPage.vue"),
            },
            {
                id: "keys",
                name: "Key bindings",
                icon: Keyboard,
                words: "shortcuts hotkeys push-to-talk mute",
                load: () => import("./KeysPage.vue"),
            },
            {
                id: "program",
                name: "Start and updates",
                icon: AppWindow,
                words: "version what's new tray autostart data conversations forget",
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
                load: () => import("./ActivityPage.vue"),
            },
            {
                id: "overlay",
                name: "Overlay",
                icon: Layers,
                words: "in-game panel who is talking",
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
                load: () => import("./VoicePage.vue"),
            },
            {
                id: "camera",
                name: "Camera",
                icon: Camera,
                words: "webcam video mirror",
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

/** The page being shown. It stays when the user comes back to the settings. */
export const settingsPage = ref("account");

export function openSettings(page: string) {
    settingsPage.value = page;
    go("settings");
}
