import { onScopeDispose } from "vue";
import type { Events } from "./events";
import { listen } from "./native";

/** Hears an event for as long as the component that asks for it stands. */
export function listenWhileShown<Name extends keyof Events>(event: Name, handler: (payload: Events[Name]) => void) {
    onScopeDispose(listen(event, handler));
}
