// Starting and stopping one game, and what to say while the PC makes up its mind.

import { computed, onScopeDispose, ref, watch, type Ref } from "vue";
import { invoke } from "@/bridge";
import { playing, tellError, tellFailure } from "@/store";

/** A game that is not seen by then will hardly come any more. */
const PATIENCE_TO_START = 40_000;
const PATIENCE_TO_CLOSE = 9_000;
/** Who has not ended it by then told the game to stay: the next time they are asked again. */
const OFFER_TO_END = 60_000;

export type Running =
    | "idle"
    | "starting"
    | "playing"
    /** The user is asked whether to close it. */
    | "asking"
    | "closing"
    /** It did not close when asked to. */
    | "stuck";

export function useRunning(game: Ref<{ key: string; title: string } | null>) {
    const step = ref<Exclude<Running, "playing">>("idle");
    let waiting = 0;

    const isPlaying = computed(() => playing.value !== null && playing.value.key === game.value?.key);
    const running = computed<Running>(() => (step.value === "idle" && isPlaying.value ? "playing" : step.value));

    function next(to: typeof step.value) {
        clearTimeout(waiting);
        step.value = to;
    }

    function later(milliseconds: number, then: () => void) {
        waiting = window.setTimeout(then, milliseconds);
    }

    watch([isPlaying, () => game.value?.key], () => next("idle"));
    onScopeDispose(() => clearTimeout(waiting));

    async function start() {
        if (!game.value || running.value !== "idle") return;
        const { key, title } = game.value;
        next("starting");
        later(PATIENCE_TO_START, () => {
            next("idle");
            tellError(`${title || "The game"} has not started. If nothing happens, start it from its launcher.`);
        });
        try {
            await invoke("play_game", { key });
        } catch (failure) {
            next("idle");
            tellFailure(failure);
        }
    }

    async function close(force: boolean) {
        next("closing");
        if (!force) {
            later(PATIENCE_TO_CLOSE, () => {
                next("stuck");
                later(OFFER_TO_END, () => next("idle"));
            });
        }
        try {
            await invoke("stop_game", { key: game.value!.key, force });
        } catch (failure) {
            next("idle");
            tellFailure(failure);
        }
    }

    return { running, start, ask: () => next("asking"), keepPlaying: () => next("idle"), close };
}
