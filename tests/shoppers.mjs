// For the tests and measurements of the shop: a Pexlo that is signed in and installs games.

import { start, until } from "./driver.mjs";

/** `as` is left out where `data` holds a sign-in from an earlier start. */
export async function startShopper({ as, ...options }) {
    const pexlo = await start({ pc: options.desk.folder, ...options });
    const main = await pexlo.window("main");
    if (as) {
        await main.see("valid for");
        const code = await main.evaluate(() => [...document.querySelectorAll(".tile")].map((tile) => tile.textContent).join(""));
        options.service.peer.approve({ code, as });
    }
    await until(async () => (await main.invoke("app_state")).profile, "the account");
    await main.invoke("settings_set", { settings: { onboarded: true } });

    /** Resolves when it has ended: with null, or with the failure's text. */
    const install = (app) =>
        main.evaluate(
            (app) =>
                new Promise((resolve) => {
                    const stop = pexloNative.listen("shop:finished", ({ error }) => (stop(), resolve(error)));
                    pexloNative.invoke("shop_install", { app }).catch(resolve);
                }),
            app,
        );
    return { pexlo, main, install };
}
