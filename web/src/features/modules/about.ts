// What the well-known add-ons are for, in the words that help to choose.

import { Clapperboard, KeyRound, MessagesSquare, ShieldCheck } from "lucide-vue-next";
import { type Component, ref } from "vue";
import { invoke, type ModuleView } from "@/bridge";
import { iconNamed } from "@/kit/icons";

interface About {
    line: string;
    points: string[];
}

const ENCODER = "The first recording downloads a small video component, once";

const KNOWN: Record<string, About> = {
    community: {
        line: "Servers for you and your friends.",
        points: [
            "Text and voice channels, forums, calendars, shared lists and files",
            "What you write is end-to-end encrypted: only the members can read it. Files are not encrypted",
            "Pexlo MAX members give sparks that unlock perks for the whole server",
        ],
    },
    clips: {
        line: "Keep the best moments of a game.",
        points: [
            "Records the last minutes in the background; a hotkey saves them as a clip",
            "Trim a clip, mute a track, and share it. Clips from Medal and Steam are found too",
            ENCODER,
        ],
    },
    vault: {
        line: "A password manager that stays on this PC.",
        points: [
            "Passwords, notes and two-step codes behind one master password",
            "Everything is encrypted here. Nothing is sent to Pexlo, not even that you have it",
            "Makes strong passwords and copies one for a few seconds only",
        ],
    },
};

export function useAbout() {
    const lacksEncoder = ref(false); // most systems bring it
    invoke("desktop_lacks", { what: "encoder" }).then(
        (lacks) => (lacksEncoder.value = lacks),
        () => {}, // said in its time by the recorder
    );
    return ({ id, description }: ModuleView): About => {
        const { line, points } = (Object.hasOwn(KNOWN, id) && KNOWN[id]) || { line: description, points: [] };
        return { line, points: points.filter((point) => point !== ENCODER || lacksEncoder.value) };
    };
}

const ICONS: Record<string, Component> = { community: MessagesSquare, clips: Clapperboard, vault: KeyRound, admin: ShieldCheck };

export function moduleIcon({ id, icon }: ModuleView) {
    return (Object.hasOwn(ICONS, id) && ICONS[id]) || iconNamed(icon);
}
