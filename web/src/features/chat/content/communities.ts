// What a chat asks the service about servers. Without the Servers add-on every such request is refused.

import { invoke } from "@/bridge";

export const NOT_READ = "It could not be read just now: Pexlo cannot be reached, or the Servers add-on is not installed here.";

export function askCommunities<T>(method: "GET" | "POST", path: string) {
    return invoke("module_api", { module: "community", method, path: `/app/community/${path}` }) as Promise<T>;
}

/** A colour that somebody else chose goes into a style only when it is one. */
export function tintOf(colour: string | null | undefined, otherwise = "#2bff6e") {
    return colour && /^#[0-9a-f]{6}$/i.test(colour) ? colour : otherwise;
}
