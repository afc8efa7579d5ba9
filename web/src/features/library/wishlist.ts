// The games the user wants, kept by the service.

import { reactive, watch } from "vue";
import { invoke, type Wishlist, type WishlistGame } from "@/bridge";
import { errorText, profile, tellFailure } from "@/store";

const nothing = () => ({
    items: [] as WishlistGame[],
    onSale: 0,
    unseen: 0,
    loaded: false,
    problem: null as string | null,
    /** The library shows the wishlist in place of the games. */
    shown: false,
});

export const wishlist = reactive(nothing());

// Another account on this PC must see nothing of the last one.
watch(
    () => profile.value?.username,
    () => Object.assign(wishlist, nothing()),
);

function ask<T>(method: string, path: string, body?: unknown) {
    return invoke("module_api", { module: "wishlist", method, path, body }) as Promise<T>;
}

export async function readWishlist() {
    try {
        const { items, onSale, unseen } = await ask<Wishlist>("GET", "/app/wishlist");
        Object.assign(wishlist, { items, onSale, unseen, problem: null });
    } catch (failure) {
        wishlist.problem = errorText(failure);
    }
    wishlist.loaded = true;
}

export async function openWishlist() {
    await readWishlist();
    if (wishlist.unseen) await ask("POST", "/app/wishlist/seen").catch(() => {});
}

/** Brings the wishlist over from Steam; answers with a sentence about what came. */
export async function importFromSteam() {
    try {
        const { found, added, already, unknown } = await ask<Record<"found" | "added" | "already" | "unknown", number>>(
            "POST",
            "/app/wishlist/import/steam",
        );
        await readWishlist();
        return steamSummary(found, added, already, unknown);
    } catch (failure) {
        tellFailure(failure);
        return null;
    }
}

export function steamSummary(found: number, added: number, already: number, unknown: number) {
    if (!found) {
        return "Steam showed no wishlist. If you have one, make it public: Steam, your profile, Edit Profile, Privacy Settings, Game details.";
    }
    const parts = [`${added} added`, already && `${already} already here`, unknown && `${unknown} not on Pexlo yet`];
    return `From your Steam wishlist: ${parts.filter(Boolean).join(", ")}.`;
}

/** On sale first, the larger discount first, then what was added last. */
export function sortWishlist(items: WishlistGame[]) {
    return [...items].sort((a, b) => b.discount - a.discount || (b.addedAt ?? "").localeCompare(a.addedAt ?? ""));
}

export function priceText({ released, releaseDate, priceCents, currency, discount }: WishlistGame) {
    if (!released) {
        if (!releaseDate) return "Not out yet";
        return `Out ${new Date(releaseDate).toLocaleDateString(undefined, { day: "numeric", month: "short", year: "numeric", timeZone: "UTC" })}`;
    }
    if (priceCents === null) return "No price yet";
    if (priceCents === 0) return "Free to play";
    const price = money(priceCents, currency);
    return discount ? `${price} · −${discount} %` : price;
}

export function money(cents: number, currency: string | null) {
    return (cents / 100).toLocaleString(undefined, {
        style: "currency",
        currency: currency ?? "EUR",
        minimumFractionDigits: cents % 100 ? 2 : 0,
    });
}

/** What the wishlist keeps about one game: whether it is wanted, its price, and the price to wait for. */
export const wishes = {
    read: (slug: string) => ask<WishlistGame | null>("GET", pathOf(slug)),
    want: (slug: string, wanted: boolean) => ask<unknown>(wanted ? "PUT" : "DELETE", pathOf(slug)),
    setTarget: (slug: string, targetCents: number | null) => ask<unknown>("PUT", `${pathOf(slug)}/target`, { targetCents }),
};

const pathOf = (slug: string) => `/app/wishlist/games/${encodeURIComponent(slug)}`;
