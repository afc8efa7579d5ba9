export { channel, connect, desktop, insideProgram, invoke, listen, serviceDomain, serviceOrigin } from "./native";
export { addressKey, windowName } from "./address";
export type * from "./records";
export type { Events } from "./events";
