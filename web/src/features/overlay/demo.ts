import type { OverlaySettings, VoiceShown } from "@/bridge";
import type { DemoAnswers } from "@/bridge/demo";
import { PEOPLE } from "@/bridge/demo/people";
import { demoState } from "@/bridge/demo/world";
import { DEFAULT_OVERLAY } from "./settings";

const settings: OverlaySettings = { ...DEFAULT_OVERLAY, enabled: true };
const busy = demoState !== "empty";
const voice = (): VoiceShown => ({
    title: "Squad - general",
    people: PEOPLE.slice(0, demoState === "huge" ? 13 : 4).map(({ username, displayName, avatarUrl }, at) => ({
        username,
        name: displayName,
        avatarUrl,
        me: at === 0,
        speaking: at === 1,
        muted: at === 2,
        deafened: at === 3,
    })),
});
const startedAt = new Date(Date.now() - 72 * 60_000).toISOString();

export const answers: DemoAnswers = {
    overlay_panel: () => ({
        playing: busy ? { key: "STEAM:1", name: "Thornwake", source: "STEAM", startedAt, icon: null } : null,
        minutes: 2400,
        screenTaken: false,
        key: settings.panelKey,
        voice: busy ? voice() : null,
        settings,
        noteLeft: false,
    }),
    overlay_voice_state: () => [settings, voice()],
    overlay_layout({ voice, notes, reset }) {
        if (voice || reset) settings.voiceAt = voice ?? null;
        if (notes || reset) settings.notesAt = notes ?? null;
        return { settings, keyError: null };
    },
    overlay_voice: () => null,
    overlay_voice_do: () => null,
    overlay_close: () => null,
};
