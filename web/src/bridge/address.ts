// The page's own address says which window it is in: "index.html?window=call&u=sam".

const keys = new URLSearchParams(globalThis.location?.search ?? "");

/** The view's name, or null in the main window. */
export const windowName = keys.get("window");

export function addressKey(name: string) {
    return keys.get(name);
}
