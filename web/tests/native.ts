// The native side for tests without a browser. Import what is tested after calling it: await import("./start").

import { vi } from "vitest";

type Answer = (args: never) => unknown;

export function fakeNative(answers: Record<string, Answer>) {
    const calls: [command: string, args?: unknown][] = [];
    const heard = new Map<string, ((payload: unknown) => void)[]>();
    const stored = new Map<string, string>();

    vi.stubGlobal("window", globalThis);
    vi.stubGlobal("addEventListener", () => {});
    vi.stubGlobal("removeEventListener", () => {});
    vi.stubGlobal(
        "localStorage",
        new Proxy(
            {
                getItem: (key: string) => stored.get(key) ?? null,
                setItem: (key: string, text: string) => void stored.set(key, text),
                removeItem: (key: string) => void stored.delete(key),
            },
            { ownKeys: () => [...stored.keys()], getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }) },
        ),
    );
    vi.stubGlobal("pexloNative", {
        async invoke(command: string, args?: never) {
            calls.push(args === undefined ? [command] : [command, args]);
            const answer = answers[command];
            return answer ? answer(args as never) : null;
        },
        listen(event: string, handler: (payload: unknown) => void) {
            heard.set(event, [...(heard.get(event) ?? []), handler]);
            return () =>
                heard.set(
                    event,
                    heard.get(event)!.filter((other) => other !== handler),
                );
        },
    });

    return {
        /** What the page has called, in order. */
        calls,
        /** Change an answer at any time; one that throws a text refuses the call. */
        answers,
        emit: (event: string, payload: unknown = null) => heard.get(event)?.forEach((handler) => handler(payload)),
    };
}
