// Answers the page outside the program, so that every view can be built, tried and tested in a plain browser.
// "?demo=" in the address chooses the state to look at: see DemoState in world.ts.

import type { Answer, Arguments, CommandName, PexloNative } from "../native";
import { libraryAnswers } from "./library";
import { programAnswers } from "./program";
import { socialAnswers } from "./social";
import { demoState, emit, listeners } from "./world";

export { emit } from "./world";

/** Answers by command name. One that throws a text rejects the call with it, as the native side would. */
export type DemoAnswers = {
    [Name in CommandName]?: (args: NonNullable<Arguments<Name>>) => Answer<Name> | Promise<Answer<Name>>;
};

/** What the program knows from its start on. */
const ALWAYS = /^(app_state$|take_open_request$|plugin:)/;

/** Commands that need no service: they answer even when it cannot be reached. */
const LOCAL =
    /^(app_state|settings_set|library_local|onboarding_scan|game_forget|game_set|play_game|stop_game|window_|notification_style|notification_test|take_open|community_take|module_installed|plugin:|rate_prompt|toast_payload|pairing_cancel|link_state|link_status|link_set|link_sources|link_cancel|activity_state|programs_running|overlay_|game_detail|keybinds|share_)/;

export function demonstration(): PexloNative {
    // A feature may answer its own commands, in a demo.ts beside its views.
    const features = Object.values(import.meta.glob<{ answers: DemoAnswers }>("../../features/*/demo.ts", { eager: true }));
    const answers: DemoAnswers = Object.assign(
        {},
        programAnswers,
        libraryAnswers,
        socialAnswers,
        ...features.map((feature) => feature.answers),
    );

    return Object.freeze<PexloNative>({
        async invoke(command, args) {
            await new Promise((resolve) => setTimeout(resolve, LOCAL.test(command) ? 1 : 30));
            if (!ALWAYS.test(command)) await misbehave(LOCAL.test(command));
            const answer = answers[command as CommandName] as ((args: unknown) => unknown) | undefined;
            if (!answer) throw "said:The demonstration does not know this yet.";
            return structuredClone((await answer(args ?? {})) ?? null);
        },
        listen(event, handler) {
            const all = listeners(event);
            all.add(handler);
            return () => all.delete(handler);
        },
        channel: () => "__CHANNEL__:0",
    });
}

async function misbehave(local: boolean) {
    if (demoState === "loading") await new Promise(() => {});
    if (demoState === "offline" && !local) throw "offline";
    if (demoState === "failed") throw "rejected:500";
}

// For trying what an event does, from the browser's console.
Object.assign(globalThis, { pexloEmit: emit });
