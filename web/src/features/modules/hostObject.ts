// What a module's script finds in the page: `Vue`, and `__pexlo` with the program's shared pieces.
//
// A feature offers its pieces in a host.ts of its own folder, which exports either or both of these:
//
//     export const members = { openSettings };
//     export const components = { VoiceSettings: defineAsyncComponent(() => import("./VoicePage.vue")) };
//
// What a host.ts imports directly is loaded at every start of the main window.

import * as Vue from "vue";

interface Offer {
    members?: object;
    components?: Record<string, Vue.Component>;
}

const offers = Object.values(import.meta.glob<Offer>("../*/host.ts", { eager: true }));

export function offerHostObject() {
    const components = Object.assign({}, ...offers.map((offer) => offer.components));
    Object.assign(globalThis, { Vue, __pexlo: Object.assign({ components }, ...offers.map((offer) => offer.members)) });
}
