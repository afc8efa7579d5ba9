// Programs that are signed in and hear messages, for whatever tests or measures chats.

import { choose } from "./dialogs.mjs";
import { startSignedIn, until } from "./driver.mjs";

export async function startChatter(service, as, options = {}) {
    const polling = () =>
        new Set(service.peer.requests("GET A/app/messages/poll").flatMap(({ by, device }) => (by === as ? device : [])));
    const before = polling().size;
    const { pexlo, main } = await startSignedIn({ service, as, ...options });
    // What is sent before the first poll is history: it does not ring and makes no note.
    await until(() => polling().size > before, `the line of ${as}`);

    return {
        ...pexlo,
        main,
        async chatWith(username) {
            await main.invoke("chat_open", { username });
            const chat = await pexlo.window(`chat-${username}`);
            await chat.page.waitForSelector("textarea");
            return chat;
        },
        /** The token of a file, as the person would pick it. */
        async pick(file) {
            const picked = main.invoke("chat_pick_files");
            await choose(pexlo, "Choose files", file);
            return (await picked)[0].token;
        },
    };
}
