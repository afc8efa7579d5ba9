// The sidebar as it stands: the places there are, arranged as the user likes them, and what is new in each.

import { computed, shallowReactive, watch } from "vue";
import { friends, moduleBadge, modules, program, tell, unread } from "@/store";
import { inOrder, sanitiseFolders, sanitiseKeys, slotsOf, type Arrangement } from "./arrangement";
import { ADD_ONS, DNA, FRIENDS, LIBRARY, modulePlace, PREMIUM, SETTINGS, type SidebarPlace } from "./places";

const KEYS = { order: "pexlo.sidebar.order", hidden: "pexlo.sidebar.hidden", folders: "pexlo.sidebar.folders" } as const;

export const arrangement = shallowReactive<Arrangement>({
    order: sanitiseKeys(stored(KEYS.order)),
    hidden: sanitiseKeys(stored(KEYS.hidden)),
    folders: sanitiseFolders(stored(KEYS.folders)),
});

export function arrange(next: Arrangement) {
    Object.assign(arrangement, next);
    for (const part of ["order", "hidden", "folders"] as const) {
        try {
            localStorage.setItem(KEYS[part], JSON.stringify(arrangement[part]));
        } catch {
            // It holds until the window closes.
        }
    }
}

const modulePlaces = computed(() => modules.installed.map(modulePlace));
const premium = computed(() => ({
    ...PREMIUM,
    label: `Premium${{ FREE: "", PLUS: ": Pexlo+", MAX: ": Pexlo MAX" }[program.plan]}`,
}));

export const sidebarPlaces = computed(() => [LIBRARY, FRIENDS, ...modulePlaces.value.filter(({ group }) => group !== "staff")]);
export const slots = computed(() => slotsOf(sidebarPlaces.value, arrangement));
export const toolPlaces = computed(() => inOrder([SETTINGS, premium.value], arrangement.order));

/** Everything that can be gone to, the sidebar's places among them. */
export const allPlaces = computed<SidebarPlace[]>(() => [
    LIBRARY,
    DNA,
    FRIENDS,
    ...modulePlaces.value,
    ADD_ONS,
    premium.value,
    SETTINGS,
]);

export function badgeOf(key: string) {
    if (key.startsWith("module:")) return moduleBadge(key.slice("module:".length));
    return key === "friends" ? friends.now.length + unread.value.size : 0;
}

/** Says where a module went that was just installed and has no room in the sidebar. */
export function announceNewPlaces(isShown: (key: string) => boolean) {
    let known: string[] | null = null;
    watch(
        () => modules.ready && modulePlaces.value.map(({ key }) => key),
        (keys) => {
            if (!keys) return;
            const added = known && modulePlaces.value.find(({ key }) => !known!.includes(key) && !isShown(key));
            if (added) tell(`${added.label} is in All places (Ctrl+.)`);
            known = keys;
        },
        { immediate: true, flush: "post" },
    );
}

function stored(key: string): unknown {
    try {
        return JSON.parse(localStorage.getItem(key) ?? "null");
    } catch {
        return null;
    }
}
