// What a right click on a game of the library offers.

import { Download, FileText, Play, RefreshCw, Trash2 } from "lucide-vue-next";
import { shallowRef } from "vue";
import { openMenu, type MenuEntry } from "@/kit";
import type { Entry } from "./entries";
import { openEntry, playableGame, playEntry, shopAction } from "./useLibrary";

/** The game about which the library asks whether it should go. */
export const removing = shallowRef<{ key: string; title: string } | null>(null);

export function openEntryMenu(event: MouseEvent, entry: Entry) {
    const { game } = entry;
    const shop = shopAction(entry);
    const items: MenuEntry[] = [];
    if (playableGame(entry)) items.push({ label: "Play", icon: Play, run: () => playEntry(entry) });
    if (shop) items.push({ label: shop.label, icon: shop.label === "Update" ? RefreshCw : Download, run: shop.run });
    items.push({ label: "Open page", icon: FileText, run: () => openEntry(entry) });
    if (game) {
        items.push("line", {
            label: "Remove from the library",
            icon: Trash2,
            danger: true,
            run: () => void (removing.value = { key: game.key, title: entry.title }),
        });
    }
    void openMenu(event, items);
}
