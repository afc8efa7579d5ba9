// What this side of a call says to the other, in order.

import type { CallAdapter, SignalKind } from "./adapter";

export class CallLine {
    private last: Promise<unknown> = Promise.resolve();

    constructor(
        private readonly adapter: Pick<CallAdapter, "signal">,
        private readonly callId: string,
        private readonly isOn: () => boolean,
    ) {}

    /** False when it could not be said: the program has tried for a while by then. */
    say(kind: SignalKind, payload?: unknown): Promise<boolean> {
        // Each waits for the one before it, since the program sends side by side: "unmuted" could overtake "muted".
        const said = this.last
            .then(async () => {
                if (!this.isOn()) return false;
                await this.adapter.signal(this.callId, kind, payload === undefined ? undefined : JSON.stringify(payload));
                return true;
            })
            .catch(() => false);
        // Candidates come after their description, and nothing waits for them.
        if (kind !== "candidate") this.last = said;
        return said;
    }
}
