// Requests that wait for something to happen. A waiting request costs a timer and nothing else.

export class Bells {
    #waiting = new Map();

    /** Wakes every request that waits for this name. */
    ring(name) {
        const waiting = this.#waiting.get(name);
        this.#waiting.delete(name);
        for (const wake of waiting ?? []) wake();
    }

    ringAll() {
        for (const name of [...this.#waiting.keys()]) this.ring(name);
    }

    /** Resolves when the bell rings, the time is over or the client has gone. */
    wait(name, milliseconds, gone) {
        return new Promise((resolve) => {
            const waiting = this.#waiting.get(name) ?? new Set();
            this.#waiting.set(name, waiting);
            const wake = () => {
                clearTimeout(timer);
                gone.removeEventListener("abort", wake);
                waiting.delete(wake);
                if (waiting.size === 0 && this.#waiting.get(name) === waiting) this.#waiting.delete(name);
                resolve();
            };
            const timer = setTimeout(wake, milliseconds);
            waiting.add(wake);
            gone.addEventListener("abort", wake, { once: true });
            if (gone.aborted) wake();
        });
    }

    /** Asks `look` now and after each ring, until it finds something or `seconds` are over. */
    async until(name, seconds, gone, look) {
        const end = Date.now() + seconds * 1000;
        for (;;) {
            const found = look();
            const left = end - Date.now();
            if (found || left <= 0 || gone.aborted) return found;
            await this.wait(name, left, gone);
        }
    }
}
