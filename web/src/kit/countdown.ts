// The time that a code is still good for, as a clock and as a row of lights that go out one by one.

import { computed, onScopeDispose, ref } from "vue";

export const LIGHTS = 20;

export function useCountdown(onEnd: () => void = () => {}) {
    const whole = ref(600);
    const left = ref(0);
    let end = 0;
    let ticking: ReturnType<typeof setInterval> | undefined;

    function start(expiresAt: string) {
        end = Date.parse(expiresAt);
        left.value = secondsTo(end);
        whole.value = Math.max(1, left.value);
        clearInterval(ticking);
        ticking = setInterval(tick, 500);
        tick();
    }

    function tick() {
        left.value = secondsTo(end);
        if (left.value > 0) return;
        stop();
        onEnd();
    }

    function stop() {
        clearInterval(ticking);
    }

    onScopeDispose(stop);

    return {
        start,
        stop,
        lit: computed(() => Math.ceil((left.value / whole.value) * LIGHTS)),
        clock: computed(() => `${Math.floor(left.value / 60)}:${String(left.value % 60).padStart(2, "0")}`),
    };
}

function secondsTo(end: number) {
    return Math.max(0, Math.round((end - Date.now()) / 1000));
}
