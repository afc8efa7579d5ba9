// Where the user is in the main window, and where they were before.

import { computed, reactive, ref } from "vue";
import { invoke, serviceDomain } from "@/bridge";
import { tellError } from "./notices";

/** A game open in a view. */
export interface OpenGame {
    slug: string | null;
    key: string | null;
    title: string;
}

export interface Place {
    /** "library", "friends", "find", "person:sam", "module:clips" … */
    view: string;
    open: OpenGame | null;
}

const START: Place = { view: "library", open: null };
const trail = reactive({ places: [START], at: 0 });

export const place = computed(() => trail.places[trail.at]!);
export const canGoBack = computed(() => trail.at > 0);
export const canGoForward = computed(() => trail.at < trail.places.length - 1);

/** What the user searches for, in the library and in all of the service's games. */
export const query = ref("");

export function go(view: string, open: OpenGame | null = null) {
    const next = { view, open };
    if (placeKey(next) === placeKey(place.value)) return;
    trail.places.splice(trail.at + 1, Infinity, next);
    trail.at++;
}

/** From a place that is no longer there: going back does not lead to it again. */
export function goInstead(view: string) {
    trail.places.splice(trail.at, 1, { view, open: null });
    if (trail.at > 0 && placeKey(trail.places[trail.at - 1]!) === placeKey(place.value)) trail.places.splice(trail.at--, 1);
}

/** Opens a game's page on top of the present view. */
export function openGame(game: { slug?: string | null; key?: string | null; title: string }) {
    go(place.value.view, { slug: game.slug ?? null, key: game.key ?? null, title: game.title });
}

export function openPerson(username: string) {
    go(`person:${username}`);
}

/** Opens a page of the service in the browser. */
export async function openOnService(path: string, failed = `Could not open ${serviceDomain}.`) {
    await invoke("open_on_pexlo", { path }).catch(() => tellError(failed));
}

export function goBack() {
    if (canGoBack.value) trail.at--;
}

export function goForward() {
    if (canGoForward.value) trail.at++;
}

export function search(text: string) {
    query.value = text;
    if (place.value.view !== "find" || place.value.open) go("find");
}

/** Back to the start with nothing behind, as for another account. */
export function forgetTrail() {
    trail.places = [START];
    trail.at = 0;
    query.value = "";
}

/** What tells one place from another. A game that neither the service nor this PC knows has only its title. */
export function placeKey({ view, open }: Place) {
    return open ? JSON.stringify([view, open.slug, open.key, open.slug || open.key ? "" : open.title]) : view;
}
