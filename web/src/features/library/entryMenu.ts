// What a right click on a game of the library offers.

import { Download, FileText, Play, RefreshCw, Trash2 } from "lucide-vue-next";
import { openMenu, type MenuEntry } from "@/kit";
import { forgetGame } from "@/store";
import type { Entry } from "./entries";
import { openEntry, playableGame, playEntry, shopAction } from "./useLibrary";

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
            run: () => forgetGame(game.key),
        });
    }
    void openMenu(event, items);
}
