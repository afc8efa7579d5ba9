// Short sounds for what happens in voice channels and servers.

import { createStore, del, get, set } from "idb-keyval";
import { watch } from "vue";
import { SOUNDS, soundSettings, type SoundSettings } from "./settings";
import { playTune, TUNES, type SoundId } from "./tones";

const MOST_MEGABYTES = 1;
const MOST_SECONDS = 8;

interface SoundFile {
    name: string;
    type: string;
    data: ArrayBuffer;
}

let store: ReturnType<typeof createStore> | undefined;
const files = () => (store ??= createStore("pexlo-sounds", "custom"));
// As texts inside scripts: the page may load scripts of its own, but no other files.
const spoken = import.meta.glob<string>("./speech/*.mp3", { query: "?inline", import: "default" });

/** Plays the sound as the user wants to hear it. */
export async function playSound(id: SoundId) {
    if (soundSettings.volume === 0) return;
    try {
        const source = soundSettings.custom[id] ? "custom" : soundSettings.pack === "speech" ? "speech" : null;
        const file = source && (await soundFile(source, id));
        if (file) playFile(file);
        else playTones(id);
    } catch {
        playTones(id); // whatever is wrong with a file, the event is heard
    }
}

/** How a sound is in one of the packs, whatever file stands in its place. */
export async function previewSound(id: SoundId, pack: SoundSettings["pack"]) {
    const file = pack === "speech" ? await soundFile("speech", id).catch(() => null) : null;
    if (file) playFile(file);
    else playTones(id);
}

/** Takes the user's own file for a sound; answers what is wrong with it, or null. */
export async function setCustomSound(id: SoundId, file: File) {
    // As large and as long as people read it: a sound of 8 seconds may come out of its file a few samples longer.
    const megabytes = (file.size / 1_000_000).toFixed(1);
    if (Number(megabytes) > MOST_MEGABYTES) return `That file is ${megabytes} MB; a sound can be up to ${MOST_MEGABYTES} MB.`;
    const data = await file.arrayBuffer();
    let sound: AudioBuffer;
    try {
        sound = await graph().context.decodeAudioData(data.slice(0));
    } catch {
        return "That file is not a sound this can play. An MP3, WAV, OGG or M4A file works.";
    }
    const seconds = Math.round(sound.duration);
    if (seconds > MOST_SECONDS) return `That sound is ${seconds} seconds; it can be up to ${MOST_SECONDS}.`;
    try {
        await set(id, { name: file.name, type: file.type, data } satisfies SoundFile, files());
    } catch {
        return "This window could not keep the file.";
    }
    soundSettings.custom[id] = file.name.slice(0, 120);
    return null;
}

export async function clearCustomSound(id: SoundId) {
    await del(id, files()).catch(() => {});
    delete soundSettings.custom[id];
}

// Read anew each time: another window may have put a new file in place of one with the same name.
async function soundFile(source: "custom" | "speech", id: SoundId) {
    const data = source === "custom" ? (await get<SoundFile>(id, files()))?.data : await spokenClip(id);
    return data ? graph().context.decodeAudioData(data) : null;
}

async function spokenClip(id: SoundId) {
    const clip = SOUNDS.find((sound) => sound.id === id)?.clip;
    const address = await spoken[`./speech/${clip}.mp3`]?.();
    if (!address) return null;
    return Uint8Array.from(atob(address.slice(address.indexOf(",") + 1)), (letter) => letter.charCodeAt(0)).buffer;
}

function playTones(id: SoundId) {
    const { context, tones, reverb } = graph();
    playTune(TUNES[id], context, [tones, reverb]);
}

function playFile(buffer: AudioBuffer) {
    const { context, clips } = graph();
    const source = new AudioBufferSourceNode(context, { buffer });
    source.connect(clips);
    source.start();
}

let made: ReturnType<typeof makeGraph> | null = null;

function graph() {
    made ??= makeGraph();
    if (made.context.state === "suspended") void made.context.resume();
    return made;
}

function makeGraph() {
    const context = new AudioContext({ latencyHint: "interactive" });
    const compressor = new DynamicsCompressorNode(context, { threshold: -20, knee: 24, ratio: 3, attack: 0.004, release: 0.25 });
    const tones = new GainNode(context, { gain: (0.62 * soundSettings.volume) / 100 });
    const clips = new GainNode(context, { gain: soundSettings.volume / 100 });
    const reverb = new ConvolverNode(context, { buffer: roomOf(context) });
    reverb
        .connect(new BiquadFilterNode(context, { type: "lowpass", frequency: 3200 }))
        .connect(new GainNode(context, { gain: 0.34 }))
        .connect(tones);
    tones.connect(compressor).connect(context.destination);
    clips.connect(context.destination);
    return { context, tones, clips, reverb };
}

/** The echo of a small room: noise that dies away. */
function roomOf(context: AudioContext) {
    const length = Math.round(1.1 * context.sampleRate);
    const fadeIn = 0.012 * context.sampleRate;
    const buffer = context.createBuffer(2, length, context.sampleRate);
    for (const channel of [0, 1]) {
        const samples = buffer.getChannelData(channel);
        for (let i = 0; i < length; i++) {
            samples[i] = (Math.random() * 2 - 1) * (1 - i / length) ** 3.4 * Math.min(1, i / fadeIn);
        }
    }
    return buffer;
}

watch(
    () => soundSettings.volume,
    (volume) => {
        if (!made) return;
        made.tones.gain.value = (0.62 * volume) / 100;
        made.clips.gain.value = volume / 100;
    },
);
