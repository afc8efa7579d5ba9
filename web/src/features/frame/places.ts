// The places of the main window, and how the user has arranged them: their order, the hidden ones, and folders.

import { Blocks, Dna, Gamepad2, Settings, Sparkles, Users } from "lucide-vue-next";
import type { Component } from "vue";
import type { ModuleView } from "@/bridge";
import { moduleIcon } from "../modules/about";

export type PlaceGroup = "play" | "people" | "tools" | "staff";

export interface SidebarPlace {
    key: string;
    label: string;
    hint: string;
    group: PlaceGroup;
    icon: Component;
}

export const PLACE_GROUPS: { id: PlaceGroup; label: string }[] = [
    { id: "play", label: "Play" },
    { id: "people", label: "Friends & servers" },
    { id: "tools", label: "Tools" },
    { id: "staff", label: "Staff" },
];

export const LIBRARY: SidebarPlace = {
    key: "library",
    label: "Library",
    hint: "Your games from every store, and your shelves",
    group: "play",
    icon: Gamepad2,
};
export const FRIENDS: SidebarPlace = {
    key: "friends",
    label: "Friends",
    hint: "Who is playing, and your messages",
    group: "people",
    icon: Users,
};
export const DNA: SidebarPlace = {
    key: "dna",
    label: "DNA",
    hint: "What your taste in games is made of",
    group: "play",
    icon: Dna,
};
export const ADD_ONS: SidebarPlace = {
    key: "modules",
    label: "Add-ons",
    hint: "More places for Pexlo: install or remove",
    group: "tools",
    icon: Blocks,
};
export const PREMIUM: SidebarPlace = {
    key: "premium",
    label: "Premium",
    hint: "Pexlo+ and Pexlo MAX",
    group: "tools",
    icon: Sparkles,
};
export const SETTINGS: SidebarPlace = {
    key: "settings",
    label: "Settings",
    hint: "Account, privacy, sounds, keys",
    group: "tools",
    icon: Settings,
};

const KNOWN_MODULES: Record<string, Pick<SidebarPlace, "label" | "hint" | "group">> = {
    community: { label: "Servers", hint: "Your servers: chat, voice, screens", group: "people" },
    clips: { label: "Clips", hint: "Screenshots and clips, and the recorder", group: "play" },
    vault: { label: "Vault", hint: "Game logins, sealed on this PC", group: "tools" },
    admin: { label: "Admin", hint: "Pexlo staff tools", group: "staff" },
};

export function modulePlace(module: ModuleView): SidebarPlace {
    const { id, name, description } = module;
    const known = Object.hasOwn(KNOWN_MODULES, id) ? KNOWN_MODULES[id] : undefined;
    return {
        key: `module:${id}`,
        icon: moduleIcon(module),
        ...(known ?? { label: name, hint: description || "An add-on", group: "tools" }),
    };
}

/** From two characters on, by the beginnings of a label's words; from four on, by what the hint says too. */
export function findPlaces(places: SidebarPlace[], query: string) {
    const text = query.trim().toLowerCase();
    if (text.length < 2) return places;
    return places.filter(({ label, hint }) => {
        const words = [label.toLowerCase(), ...label.toLowerCase().split(/[\s:&-]+/)];
        return words.some((word) => word.startsWith(text)) || (text.length >= 4 && hint.toLowerCase().includes(text));
    });
}
