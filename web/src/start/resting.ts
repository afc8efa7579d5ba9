// A window that nobody looks at draws nothing that moves for ever: behind a game that costs frames.

const PATIENCE = 4000;

export function startRest() {
    const root = document.documentElement;
    let paused: Animation[] = [];
    let waiting = 0;

    const resting = () => root.dataset.resting === "1";

    function rest() {
        if (resting()) return;
        root.dataset.resting = "1";
        paused = document.getAnimations().filter((animation) => {
            const endless = animation.effect?.getTiming().iterations === Infinity;
            return endless && animation.playState === "running";
        });
        for (const animation of paused) animation.pause();
    }

    function wake() {
        delete root.dataset.resting;
        for (const animation of paused) {
            try {
                animation.play();
            } catch {
                // Its element has gone meanwhile.
            }
        }
        paused = [];
    }

    function restSoon() {
        clearTimeout(waiting);
        waiting = window.setTimeout(rest, PATIENCE);
    }

    addEventListener("blur", restSoon);
    addEventListener("focus", () => {
        clearTimeout(waiting);
        wake();
    });
    document.addEventListener("visibilitychange", () => {
        if (document.hidden) rest();
        else if (document.hasFocus()) wake();
    });
    for (const sign of ["pointermove", "pointerdown", "wheel", "keydown"]) {
        addEventListener(
            sign,
            () => {
                if (!resting()) return;
                wake();
                if (!document.hasFocus()) restSoon();
            },
            { capture: true, passive: true },
        );
    }
    if (!document.hasFocus()) restSoon();
}
