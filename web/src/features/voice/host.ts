// What add-ons get of voice: the same microphone, keys and overlay as a call.

import { defineAsyncComponent } from "vue";
import { overlayVoice } from "../overlay/shown";
import { onKeybind, pushing } from "./keys";
import { monitoring, openMic } from "./microphone";
import { voiceSettings } from "./settings";
import { applySink, onTuning, playedAt, tuneReceiver, tuneSender } from "./tuning";

export const members = {
    voiceAudio: { tuning: voiceSettings, openMic, tuneSender, tuneReceiver, playedAt, applySink, onTuning, monitoring, pushing },
    onKeybind,
    overlayVoice,
};

export const components = {
    VoiceSettings: defineAsyncComponent(() => import("../settings/pages/VoicePage.vue")),
    VoiceQuickMenu: defineAsyncComponent(() => import("./VoiceQuickMenu.vue")),
};
