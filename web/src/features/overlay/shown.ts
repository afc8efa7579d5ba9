import { invoke, type VoiceShown } from "@/bridge";

let last: string | undefined = "null";

/** Tells the overlay who is in this page's call or voice channel; null when it is over. */
export function overlayVoice(voice: VoiceShown | null) {
    const text = JSON.stringify(voice);
    if (text === last) return;
    last = text;
    invoke("overlay_voice", { voice: JSON.parse(text) }).catch(() => (last = undefined));
}
