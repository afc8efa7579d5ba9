// What the main window knows, and what can be done from any of its views.

export * from "@/text/errors";
export * from "./answer";
export * from "./bell";
export * from "./keys";
export * from "./library";
export * from "./modules";
export * from "./navigation";
export * from "./notices";
export * from "./people";
export * from "./program";
export { startStore } from "./start";
