// What a module's script may call and hear through the host.

import { invoke, listen, type Events } from "@/bridge";
import type { CommandName } from "@/bridge/native";

const COMMANDS = /^(?:(?:vault|clips|community|e2e_group|staff)_[a-z_]+|e2e_peer|e2e_peer_trust)$/;
const EVENTS = /^(?:community|clips|vault|module|e2e):[a-z0-9._:-]+$/;

// Only a text: anything else could read as one name here and as another when it is sent.
const fits = (pattern: RegExp, name: unknown) => typeof name === "string" && pattern.test(name);

export function call(name: string, args?: object): Promise<unknown> {
    return fits(COMMANDS, name) ? invoke(name as CommandName, args as never) : Promise.reject("rejected:400");
}

/** Gives the function that ends it. */
export function on(event: string, handler: (payload: unknown) => void) {
    return fits(EVENTS, event) ? listen(event as keyof Events, handler) : () => {};
}
