// Which sounds the interface makes: tones, spoken words, or files of the user's own.

import { choice, isObject, own, readRecord, whole, type Values } from "@/prefs/fields";
import { storedRecord } from "@/prefs/stored";
import type { SoundId } from "./tones";

export const SOUNDS: { id: SoundId; label: string; about: string; clip?: string }[] = [
    { id: "mine", label: "You join a voice channel", about: "Connected.", clip: "connected" },
    { id: "gone", label: "You leave a voice channel", about: "Disconnected.", clip: "disconnected" },
    { id: "mute", label: "You mute yourself", about: "The microphone is off.", clip: "muted" },
    { id: "unmute", label: "You unmute yourself", about: "The microphone is on again.", clip: "unmuted" },
    { id: "deafen", label: "You deafen yourself", about: "You stop hearing the others.", clip: "deafened" },
    { id: "undeafen", label: "You undeafen yourself", about: "You hear the others again.", clip: "undeafened" },
    { id: "joined", label: "Somebody joins your channel", about: "While you are in a voice channel.", clip: "user-joined" },
    { id: "left", label: "Somebody leaves your channel", about: "While you are in a voice channel.", clip: "user-left" },
    {
        id: "shareOn",
        label: "Screen sharing starts",
        about: "You, or somebody in your channel, start sharing a screen.",
        clip: "share-started",
    },
    {
        id: "shareOff",
        label: "Screen sharing ends",
        about: "You, or somebody in your channel, stop sharing.",
        clip: "share-ended",
    },
    { id: "moved", label: "You are moved to another channel", about: "A moderator moved you.", clip: "moved" },
    { id: "kicked", label: "You are disconnected from a channel", about: "A moderator disconnected you.", clip: "kicked" },
    { id: "ping", label: "Somebody names you", about: "A message that mentions you in a server." },
];

export const SOUND_FIELDS = {
    pack: choice("tones", "speech"),
    volume: whole(100, 0, 100),
};

export type SoundSettings = Values<typeof SOUND_FIELDS> & {
    /** The names of the user's own files. */
    custom: Partial<Record<SoundId, string>>;
};

export function sanitiseSounds(value: unknown): SoundSettings {
    const named = isObject(value) ? own(value, "custom") : null;
    const custom = SOUNDS.flatMap(({ id }) => {
        const name = isObject(named) ? own(named, id) : null;
        return typeof name === "string" && name ? [[id, name.slice(0, 120)]] : [];
    });
    return { ...readRecord(SOUND_FIELDS, value), custom: Object.fromEntries(custom) };
}

export const soundSettings = storedRecord("pexlo.sounds", sanitiseSounds);
