// A window that nobody looks at draws nothing that moves for ever: behind a game that costs frames.

const PATIENCE = 4000;

export function startRest() {
    const root = document.documentElement;
    let waiting = 0;

    const resting = () => root.dataset.resting === "1";

    function rest() {
        if (resting()) return;
        root.dataset.resting = "1";
        pauseEndless();
    }

    function pauseEndless() {
        for (const animation of document.getAnimations()) {
            const endless = animation.effect?.getTiming().iterations === Infinity;
            if (endless && animation.playState === "running") animation.pause();
        }
    }

    // Only what is still asked for: the engine keeps a paused one when its element has another style by now.
    function wake() {
        delete root.dataset.resting;
        for (const animation of document.getAnimations() as CSSAnimation[]) {
            if (animation.playState !== "paused") continue;
            const { target, pseudoElement } = animation.effect as KeyframeEffect;
            if (getComputedStyle(target!, pseudoElement).animationName.includes(animation.animationName)) animation.play();
            else animation.cancel();
        }
    }

    function restSoon() {
        clearTimeout(waiting);
        waiting = window.setTimeout(rest, PATIENCE);
    }

    // Also what begins only now, like the dot of a game that was just started.
    addEventListener("animationstart", () => resting() && pauseEndless());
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
