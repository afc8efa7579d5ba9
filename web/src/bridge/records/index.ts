// The records that cross between the page and the native side, by topic. An absent value is null;
// a key with a question mark may be missing altogether.

export type * from "./library";
export type * from "./program";
export type * from "./chat";
export type * from "./friends";
export type * from "./taste";
export type * from "./vault";
export type * from "./e2e";
export type * from "./clips";
export type * from "./link";
export type * from "./shop";
export type * from "./service";
