// What the features bring to the page. Each says it in a views.ts of its own, so that adding one touches one folder.

import type { Component } from "vue";

type Load = () => Promise<{ default: Component }>;

/** A view of the main window. */
export interface View {
    /** Its name, or the beginning of its names with a colon: "person:" takes "person:sam". The part after the colon
     *  reaches the component as the property "id". */
    name: string;
    /** What a game's page that was opened from here writes on its way back, in place of "Back". */
    backLabel?: string;
    load: Load;
}

/** A window of its own, named by "window" in the page's address. */
export interface WindowView {
    name: string;
    load: Load;
    /** How much must fit from side to side however large the text is, where that is more than a name; see startPrefs. */
    room?: number;
    /** Page services that it needs beside its view. */
    prefs?: boolean;
    rest?: boolean;
    typing?: boolean;
}

interface Feature {
    views?: View[];
    windows?: WindowView[];
}

const features = Object.values(import.meta.glob<Feature>("../features/*/views.ts", { eager: true }));

export const views = features.flatMap((feature) => feature.views ?? []).map((view) => ({ ...view, load: once(view.load) }));
export const windows = features.flatMap((feature) => feature.windows ?? []);

// The engine gives a module that is there already only after it has painted, and a view would be empty until then.
function once(load: Load): Load {
    let loaded: ReturnType<Load> | undefined;
    return () =>
        (loaded ??= load().catch((failure) => {
            loaded = undefined;
            throw failure;
        }));
}

export function viewOf(name: string) {
    return views.find((view) => view.name === name || (view.name.endsWith(":") && name.startsWith(view.name)));
}
