// The people who live here go about their day: they start and stop games, answer messages and cannot come to the phone;
// whoever answers a call of theirs hears them hang up.

import { setTimeout as pause } from "node:timers/promises";
import { answerFrom } from "../demonstration/world.mjs";
import { isPlayed, readAs, textFor } from "../e2e/encryption.mjs";
import { play, stopPlaying } from "../people/friends.mjs";
import { addMessage, noteTyping } from "../chat/messages.mjs";
import { sendSignal } from "../chat/signals.mjs";

const halfADay = 12 * 60 * 60 * 1000;

/** Begins their day; the function that it gives ends it. */
export function liven(world) {
    const ended = new AbortController();
    const after = (milliseconds, act) =>
        pause(milliseconds, null, { signal: ended.signal, ref: false })
            .then(act, () => {})
            .catch(console.error);
    world.onMessage = (message) => {
        if (isPlayed(world, message.to) && !isPlayed(world, message.from) && message.kind !== "CALL")
            answer(world, message, after).catch(console.error);
    };
    world.onSignal = ({ from, to, callId, kind }) => {
        const [wait, answer] = { invite: [9000, "decline"], accept: [1500, "hangup"] }[kind] ?? [];
        // A PC that its owner signed in as this friend knows nothing of a call that began here.
        if (answer && (isPlayed(world, to) || world.passing.staged.has(callId)))
            after(wait, () => sendSignal(world, from, { from: to, callId, kind: answer, payload: null }));
    };
    wake(world);
    const day = setInterval(() => passTime(world), 4 * 60 * 1000);
    day.unref();
    return () => {
        clearInterval(day);
        ended.abort();
    };
}

async function answer(world, { from, to, body, game, seq }, after) {
    const read = readAs(world, to, { from, body });
    const shared = game ?? read?.game;
    const text = !read
        ? "I cannot open that one. Did you get new keys?"
        : shared
          ? `${world.state.games[shared]?.title ?? "That one"}? Yes. When?`
          : read.files.length > 0
            ? "Oh, I am keeping that"
            : answerFrom(to, read.text);
    await after(1200, () => noteTyping(world, to, from));
    await after(1500 + 40 * text.length, () => {
        (world.state.read[to] ??= {})[from] = seq;
        addMessage(world, { from: to, to: from, body: textFor(world, to, from, { text }) });
        world.changed();
    });
}

/** Whoever was around when the service last ran is around again. */
function wake(world) {
    for (const { username } of peopleHere(world)) {
        const presence = world.state.presence[username];
        if (!presence || presence.until > Date.now()) continue;
        presence.until = Date.now() + halfADay;
        if (presence.game) presence.startedAt = Date.now() - halfADay / 24;
    }
}

/** Somebody stops, somebody else begins: a game that stands on their own shelf. */
function passTime(world) {
    wake(world);
    const playing = peopleHere(world).filter(({ username }) => world.state.presence[username]?.game);
    const any = (list) => list[Math.floor(Math.random() * list.length)];
    if (playing.length > 4) stopPlaying(world, any(playing));
    const next = any(peopleHere(world).filter((one) => !playing.includes(one)));
    const slug = next && any(Object.keys(next.shelf));
    if (slug) play(world, next, { game: { slug, title: world.state.games[slug].title }, until: Date.now() + halfADay });
    world.changed();
}

const peopleHere = (world) => world.accounts().filter(({ username }) => isPlayed(world, username));
