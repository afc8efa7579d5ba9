// The games on this PC and the shelf on the service, with what can be done to them from anywhere.

import { ref, shallowReactive } from "vue";
import { invoke, type GameCard, type LibraryGame, type LibraryStatus, type OfferRow } from "@/bridge";
import { errorText } from "@/text/errors";
import { tell, tellFailure } from "./notices";
import { paired, program } from "./program";

// Thousands of games: the lists are replaced as wholes, never changed inside.
export const library = shallowReactive({
    local: [] as LibraryGame[],
    localLoaded: false,
    localProblem: null as string | null,
    shelf: [] as GameCard[],
    shelfLoaded: false,
    shelfProblem: null as string | null,
    shop: [] as OfferRow[],
    /** The app that the shop is installing now. */
    installing: null as string | null,
});

export async function readLocal() {
    try {
        const local = await invoke("library_local");
        carryToShelf(library.local, local);
        library.local = local;
        library.localProblem = null;
    } catch (failure) {
        library.localProblem = errorText(failure);
    }
    library.localLoaded = true;
}

// A rating from another window arrives with this PC's games; the shelf is too large to be fetched for that.
function carryToShelf(before: LibraryGame[], now: LibraryGame[]) {
    const known = new Map(before.map(({ pexlo }) => [pexlo?.slug, pexlo]));
    const changes = new Map<string, Partial<GameCard>>();
    for (const { pexlo } of now) {
        const old = pexlo && known.get(pexlo.slug);
        if (old && (old.yourRating !== pexlo.yourRating || old.status !== pexlo.status))
            changes.set(pexlo.slug, { yourRating: pexlo.yourRating, status: pexlo.status });
    }
    if (changes.size) library.shelf = library.shelf.map((card) => ({ ...card, ...changes.get(card.slug) }));
}

let shelfReadAt = -Infinity;

export async function readShelf() {
    shelfReadAt = performance.now();
    try {
        library.shelf = await invoke("library_pexlo", {});
        library.shelfProblem = null;
    } catch (failure) {
        library.shelfProblem = errorText(failure);
    }
    library.shelfLoaded = true;
}

let shelfDue = 0;

/** For whoever may have changed it elsewhere. It is too large to be fetched at every step. */
export function readOldShelf() {
    shelfDue ||= window.setTimeout(
        () => {
            shelfDue = 0;
            if (paired.value) void readShelf();
        },
        Math.max(0, shelfReadAt + 30_000 - performance.now()),
    );
}

let shopReads = 0;

export async function readShop() {
    const read = ++shopReads;
    const installing = await invoke("shop_installing").catch(() => null);
    if (installing && read === shopReads) library.installing = installing; // it can be stopped before the service answers
    // The library stands without the shop: what cannot be read adds nothing to it.
    const shop = await readOffers().catch(() => library.shop);
    // A short installation may have ended, and been read, before the answer from its beginning comes.
    if (read === shopReads) Object.assign(library, { shop, installing });
}

/** Without the service only installed games are answered. The one that is being downloaded keeps its line, and "Stop". */
export async function readOffers() {
    const rows = await invoke("shop_rows");
    const downloading = library.shop.find(({ app }) => app === library.installing);
    return downloading && !rows.some(({ app }) => app === downloading.app) ? [...rows, downloading] : rows;
}

export function forgetShelf() {
    Object.assign(library, { shelf: [], shelfLoaded: false, shelfProblem: null, shop: [], installing: null });
}

export function rate(slug: string, value: number) {
    return changeCard(
        slug,
        { yourRating: value },
        () => invoke("rate_game", { slug, value }),
        "Rated",
        "Could not save that rating.",
    );
}

export function setStatus(slug: string, status: LibraryStatus) {
    return changeCard(slug, { status }, () => invoke("set_status", { slug, status }), "Saved", "Could not change the status.");
}

// Shown at once, and taken back when the service refuses.
async function changeCard(slug: string, change: Partial<GameCard>, save: () => Promise<unknown>, done: string, failed: string) {
    const card = [...library.shelf, ...library.local.map((game) => game.pexlo)].find((card) => card?.slug === slug);
    const before = card && Object.fromEntries(Object.keys(change).map((key) => [key, card[key as keyof GameCard]]));
    showCard(slug, change);
    try {
        await save();
    } catch (failure) {
        if (before) showCard(slug, before);
        tellFailure(failure, failed);
        return false;
    }
    tell(done);
    if (library.shelfLoaded) void readShelf();
    return true;
}

function showCard(slug: string, change: Partial<GameCard>) {
    const changed = (card: GameCard) => (card.slug === slug ? { ...card, ...change } : card);
    library.local = library.local.map((game) => (game.pexlo?.slug === slug ? { ...game, pexlo: changed(game.pexlo) } : game));
    library.shelf = library.shelf.map(changed);
}

export async function play(game: { key: string; name: string }) {
    tell(`Starting ${game.name}...`);
    try {
        await invoke("play_game", { key: game.key });
        return true;
    } catch (failure) {
        tellFailure(failure);
        return false;
    }
}

export async function forgetGame(key: string) {
    try {
        await invoke("game_forget", { key });
    } catch (failure) {
        tellFailure(failure, "Could not remove it.");
        return false;
    }
    await readLocal();
    tell("Removed. It will not come back.");
    return true;
}

const EPIC_UNDERSTOOD = "pexlo.epic.understood";

/** The explanation that comes before the first import from Epic Games is open. */
export const explainingEpic = ref(false);

export async function importEpic() {
    if (!program.app?.epic.importedAt && localStorage.getItem(EPIC_UNDERSTOOD) !== "1") {
        explainingEpic.value = true;
        return;
    }
    try {
        await invoke("epic_login");
    } catch (failure) {
        tellFailure(failure);
    }
}

export function epicUnderstood() {
    localStorage.setItem(EPIC_UNDERSTOOD, "1");
    explainingEpic.value = false;
    return importEpic();
}
