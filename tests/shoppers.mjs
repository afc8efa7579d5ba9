// For the tests and measurements of the shop: a Pexlo that is signed in and installs games.

import { startSignedIn } from "./driver.mjs";

export async function startShopper(options) {
    const { pexlo, main } = await startSignedIn(options);

    /** Resolves when it has ended: with null, or with the failure's text. */
    const install = (app, repair = false) =>
        main.evaluate(
            (app, repair) =>
                new Promise((resolve) => {
                    const stop = pexloNative.listen("shop:finished", ({ error }) => (stop(), resolve(error)));
                    pexloNative.invoke("shop_install", { app, repair }).catch(resolve);
                }),
            app,
            repair,
        );
    return { pexlo, main, install };
}
