// The records that cross between the page and the native side. An absent value is null; a key with a question mark
// may be missing altogether. native.ts is made from the native side's declarations by `npm run commands`.

export type * from "./native";
export type * from "./service";

/** What a TV or phone is shown. */
export type Source = { kind: "screen"; n: number } | { kind: "window"; app: string; title: string };
