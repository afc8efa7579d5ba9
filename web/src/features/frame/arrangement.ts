// How the user has arranged the sidebar: an order, places taken out, and folders. Every function here gives a new
// arrangement, or the same one when the change is refused.

import type { SidebarPlace } from "./places";

export interface Folder {
    id: string;
    name: string;
    color: string;
    keys: string[];
}

export interface Arrangement {
    order: string[];
    hidden: string[];
    folders: Folder[];
}

export const FOLDER_COLOURS = [
    "#2bff6e",
    "#38bdf8",
    "#5b8cff",
    "#a78bfa",
    "#f472b6",
    "#fb7185",
    "#fb923c",
    "#facc15",
    "#2dd4bf",
    "#94a3b8",
];

const MOST_KEYS = 64;
const MOST_FOLDERS = 12;
const MOST_IN_FOLDER = 16;
const NAME_LENGTH = 24;

const FOLDER = "folder:";
export const folderKey = ({ id }: Folder) => FOLDER + id;
export const isFolderKey = (key: string) => key.startsWith(FOLDER);

/** One thing in the sidebar: a place, or a folder with its places. */
export interface Slot {
    key: string;
    place: SidebarPlace | null;
    folder: Folder | null;
    members: SidebarPlace[];
}

export function slotsOf(places: SidebarPlace[], { order, hidden, folders }: Arrangement): Slot[] {
    const shown = inOrder(places, order).filter(({ key }) => !hidden.includes(key));
    const slots = new Map<string, Slot>();
    for (const place of shown) {
        const folder = folders.find(({ keys }) => keys.includes(place.key));
        const key = folder ? folderKey(folder) : place.key;
        if (slots.has(key)) continue;
        const members = folder ? folder.keys.flatMap((one) => shown.find((place) => place.key === one) ?? []) : [];
        slots.set(key, { key, place: folder ? null : place, folder: folder ?? null, members });
    }
    return inOrder([...slots.values()], order);
}

/** Those with a stored position first, in that order; the others as they are given. */
export function inOrder<T extends { key: string }>(list: T[], order: string[]) {
    const position = ({ key }: T) => (order.includes(key) ? order.indexOf(key) : order.length);
    return [...list].sort((a, b) => position(a) - position(b));
}

/** Moves a key to where another one of the shown list is. */
export function moveTo(arrangement: Arrangement, shown: string[], key: string, target: string): Arrangement {
    const keys = shown.filter((one) => one !== key);
    const after = shown.indexOf(target) > shown.indexOf(key);
    keys.splice(keys.indexOf(target) + (after ? 1 : 0), 0, key);
    return { ...arrangement, order: storedOrder(keys, arrangement.order) };
}

function storedOrder(keys: string[], before: string[]) {
    return [...keys, ...before.filter((key) => !keys.includes(key))].slice(0, MOST_KEYS);
}

/** Drops one place on another, which makes a folder, or on a folder, which it joins. */
export function putTogether(
    arrangement: Arrangement,
    shown: string[],
    lifted: string,
    target: string,
    newId = randomId,
): Arrangement {
    const { folders } = arrangement;
    const taken = (key: string) => isFolderKey(key) || folders.some(({ keys }) => keys.includes(key));
    if (lifted === target || taken(lifted)) return arrangement;
    const withoutLifted = shown.filter((key) => key !== lifted);

    if (isFolderKey(target)) {
        const folder = folders.find((one) => folderKey(one) === target);
        if (!folder || folder.keys.length >= MOST_IN_FOLDER) return arrangement;
        return {
            ...arrangement,
            folders: folders.map((one) => (one === folder ? { ...one, keys: [...one.keys, lifted] } : one)),
            order: storedOrder(
                withoutLifted,
                arrangement.order.filter((key) => key !== lifted),
            ),
        };
    }
    if (taken(target) || folders.length >= MOST_FOLDERS) return arrangement;
    let id = newId();
    while (folders.some((folder) => folder.id === id)) id = newId();
    const folder = { id, name: "Folder", color: nextColour(folders), keys: [target, lifted] };
    return {
        ...arrangement,
        folders: [...folders, folder],
        order: storedOrder(
            withoutLifted.map((key) => (key === target ? folderKey(folder) : key)),
            arrangement.order.filter((key) => key !== lifted && key !== target),
        ),
    };
}

export function nextColour(folders: Folder[]) {
    return (
        FOLDER_COLOURS.find((colour) => !folders.some(({ color }) => color === colour)) ??
        FOLDER_COLOURS[folders.length % FOLDER_COLOURS.length]!
    );
}

function randomId() {
    return Array.from({ length: 6 }, () => Math.floor(Math.random() * 36).toString(36)).join("");
}

/** The place stands right after its folder; a folder of one is none. */
export function takeOut(arrangement: Arrangement, shown: string[], id: string, key: string): Arrangement {
    const folder = arrangement.folders.find((one) => one.id === id);
    if (!folder) return arrangement;
    if (folder.keys.length <= 2) return undoFolder(arrangement, shown, id);
    const keys = shown.flatMap((one) => (one === folderKey(folder) ? [one, key] : [one]));
    return {
        ...arrangement,
        folders: arrangement.folders.map((one) =>
            one === folder ? { ...one, keys: one.keys.filter((member) => member !== key) } : one,
        ),
        order: storedOrder(keys, arrangement.order),
    };
}

export function undoFolder(arrangement: Arrangement, shown: string[], id: string): Arrangement {
    const folder = arrangement.folders.find((one) => one.id === id);
    if (!folder) return arrangement;
    const keys = shown.flatMap((one) => (one === folderKey(folder) ? folder.keys : [one]));
    return {
        ...arrangement,
        folders: arrangement.folders.filter((one) => one !== folder),
        order: storedOrder(
            keys,
            arrangement.order.filter((key) => key !== folderKey(folder)),
        ),
    };
}

export function changeFolder(arrangement: Arrangement, id: string, name: string, color: string): Arrangement {
    return {
        ...arrangement,
        folders: arrangement.folders.map((folder) =>
            folder.id === id
                ? {
                      ...folder,
                      name: name.trim().slice(0, NAME_LENGTH) || folder.name,
                      color: isColour(color) ? color.toLowerCase() : folder.color,
                  }
                : folder,
        ),
    };
}

export function setHidden(arrangement: Arrangement, key: string, hidden: boolean): Arrangement {
    const others = arrangement.hidden.filter((one) => one !== key);
    return { ...arrangement, hidden: (hidden ? [...others, key] : others).slice(-MOST_KEYS) };
}

export function sanitiseKeys(value: unknown) {
    if (!Array.isArray(value)) return [];
    const keys = value.filter((key): key is string => typeof key === "string" && key.length >= 1 && key.length <= 64);
    return [...new Set(keys)].slice(0, MOST_KEYS);
}

export function sanitiseFolders(value: unknown): Folder[] {
    const folders: Folder[] = [];
    for (const one of Array.isArray(value) ? value : []) {
        const { id, name, color, keys } = (one ?? {}) as Partial<Record<keyof Folder, unknown>>;
        if (typeof id !== "string" || !/^[a-z0-9]{3,16}$/.test(id) || folders.some((folder) => folder.id === id)) continue;
        const own = sanitiseKeys(keys)
            .filter((key) => !isFolderKey(key) && !folders.some((folder) => folder.keys.includes(key)))
            .slice(0, MOST_IN_FOLDER);
        if (own.length < 2 || folders.length >= MOST_FOLDERS) continue;
        const named = typeof name === "string" ? name.trim().slice(0, NAME_LENGTH) : "";
        folders.push({
            id,
            name: named || "Folder",
            color: isColour(color) ? color.toLowerCase() : FOLDER_COLOURS[0]!,
            keys: own,
        });
    }
    return folders;
}

function isColour(value: unknown): value is string {
    return typeof value === "string" && /^#[0-9a-f]{6}$/i.test(value);
}
