// The shop in the main window: what can be done with an offer, and how the installation stands.

import { shallowReactive, watch } from "vue";
import { invoke, listen, type OfferRow } from "@/bridge";
import { errorText, go, library, openOnService, paired, readShop, tell, tellError, tellFailure } from "@/store";
import { fileSize } from "@/text/labels";

export const shop = shallowReactive({
    progress: null as { stage: string; done: number; total: number } | null,
    /** The app that a link named, until the user has answered. */
    asked: null as string | null,
    /** Why the last installation failed; it stays beside the offer, since a long one is not watched. */
    failure: null as { app: string; text: string } | null,
});

let stopping = false;

export function startShop() {
    listen("shop:progress", (progress) => Object.assign(shop, { progress, failure: null }));
    listen("shop:finished", finished);
    listen("shop:open", takeLink);
    watch(paired, takeLink, { immediate: true });
}

// A link waits in the program until somebody is signed in.
async function takeLink() {
    if (!paired.value) return;
    const app = await invoke("shop_take_link").catch(() => null);
    if (!app) return;
    // A window that has just opened does not know yet what is being installed.
    library.installing ??= await invoke("shop_installing").catch(() => null);
    shop.asked = app;
    go("shop");
}

function finished({ app, error }: { app: string; error: string | null }) {
    shop.progress = null;
    shop.failure = error && !stopping ? { app, text: errorText(error) } : null;
    stopping = false;
    if (shop.failure) tellError(shop.failure.text);
    else if (error) tell(errorText(error));
    else tell(`${library.shop.find((row) => row.app === app)?.title ?? "The game"} is ready to play.`);
}

export const canGet = (row: OfferRow) => row.owned || row.pricing === "FREE";

const wanted = new Set<string>();

/** In the browser: whoever comes back from there sees whether it is theirs. */
export function buy({ app, slug }: OfferRow) {
    wanted.add(app);
    addEventListener("focus", lookForWanted);
    return openOnService(`/games/${encodeURIComponent(slug)}`);
}

async function lookForWanted() {
    await readShop();
    library.shop.forEach((row) => row.owned && wanted.delete(row.app));
    if (!wanted.size) removeEventListener("focus", lookForWanted);
}

/** Also updates. A free game is claimed first. */
export async function install({ app, owned }: OfferRow, repair = false) {
    shop.failure = null;
    try {
        if (!owned) await invoke("shop_claim", { app });
        await invoke("shop_install", { app, repair });
    } catch (failure) {
        tellFailure(failure);
    }
    await readShop();
}

export function stop() {
    stopping = true;
    return invoke("shop_stop").catch(tellFailure);
}

/** Resolves with false where the game's disk is away: then it can only be taken off the list. */
export async function remove({ app, title }: OfferRow) {
    try {
        const freed = await invoke("shop_uninstall", { app });
        tell(`${title} was removed, which freed ${fileSize(freed)}.`);
    } catch (failure) {
        if (failure === "said:The disk for this game is not there.") return false;
        tellFailure(failure);
    }
    await readShop();
    return true;
}

export async function takeOffList({ app, title }: OfferRow) {
    await invoke("shop_uninstall", { app, withoutDisk: true }).then(() => tell(`${title} is off the list.`), tellFailure);
    await readShop();
}

export function standing({ installed, version, size, owned, pricing }: OfferRow) {
    if (installed)
        return installed === version ? `Version ${installed} is installed` : `Version ${installed} · ${version} is out`;
    return `${owned ? "Yours" : pricing === "FREE" ? "Free" : "For sale"} · Version ${version} · ${fileSize(size)}`;
}

const STAGES: Record<string, string> = { checking: "Checking", downloading: "Downloading", installing: "Installing" };

export function progressLine() {
    if (!shop.progress) return "Getting ready...";
    const { stage, done, total } = shop.progress;
    return `${STAGES[stage] ?? "Installing"} · ${fileSize(done)} of ${fileSize(total)}`;
}
