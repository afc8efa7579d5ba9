// The call of this window: joins its controller to the program's events, the keys and the overlay.

import { computed, onScopeDispose, ref, shallowRef, watch, watchEffect } from "vue";
import { invoke, listen, type ChatPerson, type VoicePerson } from "@/bridge";
import { windowControl } from "@/bridge/window";
import { overlayVoice } from "../overlay/shown";
import type { ShareChoice } from "../share/choices";
import { playSound } from "../sounds/sounds";
import { onKeybind } from "../voice/keys";
import { useSpeaking } from "../voice/levels";
import { muted } from "../voice/microphone";
import { programAdapter } from "./adapter";
import { CallController } from "./controller";

const STAYS_AFTER_THE_END = 2200;

/** `start` is how the window was opened: "answer", "voice" or "share". */
export function useCall(username: string, start: string | null, adapter = programAdapter(username)) {
    const controller = new CallController(adapter);
    const { state } = controller;
    const person = shallowRef<ChatPerson>({ username, displayName: username, avatarUrl: null });
    const me = shallowRef<ChatPerson | null>(null);
    /** A call has run in this window, or the one that it was opened for is gone. */
    const over = ref(false);
    const picking = ref(false);
    let closing: ReturnType<typeof setTimeout> | undefined;

    const ifCurrent = (act: () => void) => (callId: string) => callId === state.callId && act();
    // After the signals that came before it, which may be the invitation or say why the ringing ended.
    const inTurn = (act: (callId: string) => unknown) => (callId: string) => controller.handled().then(() => act(callId));
    const stops = [
        listen("call:signal", (signal) => signal.from === username && controller.handle(signal)),
        listen("call:accepted", inTurn(ifCurrent(() => controller.accept()))),
        listen("call:declined", inTurn(ifCurrent(() => controller.dismiss()))),
        listen("call:ringing-ended", inTurn(ifCurrent(() => controller.dismiss()))),
        listen("call:wanted", begin),
        onKeybind("mute", toggleMute),
        // While the window waits unseen for the answer, the key is meant for a voice channel.
        onKeybind("leave", () => (state.phase === "ringing" && document.hidden) || hangUp()),
        onKeybind("share", toggleShare),
    ];
    onScopeDispose(() => {
        for (const stop of stops) stop();
        clearTimeout(closing);
        controller.dispose();
    });

    invoke("call_person", { username }).then(
        (known) => (person.value = known),
        () => {},
    );
    invoke("app_state").then(
        ({ profile }) => (me.value = profile),
        () => {},
    );
    void takeWhatWaited();

    async function takeWhatWaited() {
        const waited = await invoke("call_drain", { username }).catch(() => ({ signals: [], accepted: null }));
        for (const signal of [...waited.signals].sort((a, b) => a.id - b.id)) controller.handle(signal);
        await controller.handled();
        if (waited.accepted && waited.accepted === state.callId) await controller.accept();
        else if (start === "voice" || start === "share") begin(start);
        else if (state.phase === "idle") ended();
    }

    function begin(mode: string) {
        if (mode !== "share") return void controller.start();
        picking.value = !controller.share.state.sharing;
        clearTimeout(closing);
        closing = undefined;
    }

    /** Without a call, the choice starts one; so does closing the picker that the window was opened for. */
    function picked(choice: ShareChoice | null) {
        picking.value = false;
        if (choice || (start === "share" && !over.value)) void controller.start();
        else if (state.phase === "idle") ended();
        if (choice) void controller.startShare(choice);
    }

    function ended() {
        over.value = true;
        picking.value = false;
        clearTimeout(closing);
        if (state.problem) return;
        closing = setTimeout(() => windowControl("close"), STAYS_AFTER_THE_END);
    }

    watch(
        () => state.phase === "idle",
        (idle) => {
            // By then the state tells how it ended.
            if (idle) return queueMicrotask(() => state.phase === "idle" && ended());
            clearTimeout(closing);
            closing = undefined;
        },
        { flush: "sync" },
    );

    /** Through the program, which rings and shows the note; it tells this window what came of it. */
    async function answer(accept: boolean) {
        const { callId } = state;
        if (!callId) return;
        const answering = invoke("call_answer", { callId, accept }).catch(() => ifCurrent(() => controller.dismiss())(callId));
        if (!accept) windowControl("close");
        await answering;
    }

    function hangUp() {
        if (state.phase === "ringing") void answer(false);
        else controller.hangup();
    }

    /** Also before the other side hears: whoever presses it while the call connects is not heard then. */
    function toggleMute() {
        if (state.phase === "idle" || state.phase === "ringing") return;
        controller.setMuted(!state.muted);
        void playSound(state.muted ? "mute" : "unmute");
    }

    /** From anywhere on the PC: what to share is chosen in this window. */
    function toggleShare() {
        if (controller.share.stop() || state.phase !== "connected") return;
        picking.value = true;
        windowControl("show");
    }

    const iSpeak = useSpeaking(() => state.localLevel);
    const theySpeak = useSpeaking(() => state.remoteLevel);
    const mine = computed(() => me.value && shownAs(me.value, iSpeak.value, state.muted, true));
    const theirs = computed(() => shownAs(person.value, theySpeak.value, state.remoteMuted, false));
    watchEffect(() => (muted.value = state.muted));
    watchEffect(() => {
        const people = mine.value ? [mine.value, theirs.value] : [theirs.value];
        overlayVoice(state.phase === "connected" ? { title: theirs.value.name, people } : null);
    });

    return { controller, state, mine, theirs, over, picking, picked, answer, hangUp, toggleMute };
}

function shownAs({ username, displayName, avatarUrl }: ChatPerson, speaks: boolean, muted: boolean, me: boolean): VoicePerson {
    return { username, name: displayName || username, avatarUrl, speaking: speaks && !muted, muted, deafened: false, me };
}
