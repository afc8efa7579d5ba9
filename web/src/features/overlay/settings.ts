import type { OverlaySettings } from "@/bridge";

/** What is shown until the program has answered. */
export const DEFAULT_OVERLAY: OverlaySettings = {
    enabled: false,
    voice: true,
    side: "left",
    place: "top",
    size: "normal",
    names: true,
    onlySpeaking: false,
    opacity: 90,
    panel: true,
    panelKey: "Alt+M",
    voiceAt: null,
    notesAt: null,
};
