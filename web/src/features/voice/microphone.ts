// The microphone as the others hear it: capture, low cut, noise suppressor, volume, gate. It follows the voice settings
// for as long as it is open.

import { effectScope, onScopeDispose, reactive, ref, shallowReactive, watch, watchEffect, type Ref } from "vue";
import { invoke } from "@/bridge";
import { devicesOf, exactly, readDevices } from "@/prefs/devices";
import type { GateReport } from "./gate";
import gateWorklet from "./gate.worklet?worker&url";
import { followKeys, pushing } from "./keys";
import { levelOf } from "./levels";
import { voiceSettings } from "./settings";
import { addSuppressor, type Suppressor } from "./suppressor";
import { applySink, onTuning, STREAM_IS_KEPT } from "./tuning";

const BETWEEN_LOOKS = 500;
const BETWEEN_QUESTIONS = 200;

/** The system has no microphone of its own, and would give what the speakers play: the others would hear themselves. */
const lacksOwn = ref(false);

/** One hears oneself. */
export const monitoring = ref(false);
/** The voice of this page is muted. */
export const muted = ref(false);
/** For whoever shows a meter. */
export const openMicrophones = shallowReactive<Microphone[]>([]);

export interface Microphone {
    /** One mono track, which stays the same whatever is changed. */
    stream: MediaStream;
    meter: Pick<GateReport, "level" | "open" | "threshold">;
    suppressionFailed: boolean;
    /** It was pulled out, and there is no other. */
    gone: boolean;
    /** Gives a function that tells how loud any stream is just now. */
    measure(stream: MediaStream): () => number;
    close(): void;
}

/** Rejects as getUserMedia does: microphoneProblem() makes a sentence of it. */
export async function openMic(): Promise<Microphone> {
    followKeys();
    await askForOwn(); // before anything sounds: the engine's part for it may have to begin anew
    const suppression = reactive({ failed: false });
    const wanted = () => constraints(suppression.failed);
    const capturing = capture(wanted).catch((failure) => {
        const { device } = wanted();
        if (!device || device !== voiceSettings.inputDevice) throw failure;
        voiceSettings.inputDevice = "";
        return capture(wanted);
    });
    const context = new AudioContext({ latencyHint: "interactive", sampleRate: 48_000 });
    const mono = { channelCount: 1, channelCountMode: "explicit" } as const;
    const filter = new BiquadFilterNode(context, { type: "highpass", Q: 0.7, ...mono });
    const volume = new GainNode(context, { gain: 0 });
    const voice = new GainNode(context, mono);
    const sent = new MediaStreamAudioDestinationNode(context, mono);
    voice.connect(sent);
    const voiceLevel = levelOf(voice);
    const meter = reactive({ level: 0, open: false, threshold: 0.01 });
    const gate = makeGate(volume, filter, voice, voiceLevel, meter);

    let captured: Capture;
    try {
        [captured] = await Promise.all([capturing, gate.tune()]);
    } catch (failure) {
        void gate.remove();
        void context.close();
        throw failure;
    }
    sent.stream.getTracks()[0]!.contentHint = "speech";
    void context.resume();

    const scope = effectScope(true);
    const gone = ref(false);
    scope.run(() => {
        followDevice(captured, wanted, filter, gone);
        followSuppression(filter, volume, suppression);
        followMonitoring(voice, sent.stream);
        watchEffect(() => {
            filter.frequency.value = voiceSettings.lowCut ? 85 : 8;
            volume.gain.value = voiceSettings.pushToTalk && !pushing.value ? 0 : voiceSettings.inputVolume / 100;
            void gate.tune();
        });
    });

    const microphone: Microphone = {
        stream: sent.stream,
        meter,
        get suppressionFailed() {
            return suppression.failed;
        },
        get gone() {
            return gone.value;
        },
        measure: (mediaStream) =>
            mediaStream === sent.stream ? voiceLevel : levelOf(new MediaStreamAudioSourceNode(context, { mediaStream })),
        close() {
            if (!scope.active) return;
            scope.stop();
            void gate.remove();
            stop(sent.stream);
            void context.close();
            openMicrophones.splice(openMicrophones.indexOf(microphone), 1);
        },
    };
    openMicrophones.push(microphone);
    return microphone;
}

export function microphoneProblem(failure: unknown) {
    const name = (failure as Error | undefined)?.name;
    if (name === "NotAllowedError" || name === "SecurityError")
        return "Pexlo cannot use the microphone. Allow it in the system's privacy settings.";
    if (name === "NotFoundError" || name === "OverconstrainedError") return "No microphone was found. Plug one in and try again.";
    return "The microphone could not be opened.";
}

function constraints(suppressorFailed: boolean) {
    const { inputDevice, echoCancellation, autoGain, noise } = voiceSettings;
    const pluggedIn = [...devicesOf("audioinput").keys()];
    return {
        // One that is not plugged in is used as soon as it is.
        device: pluggedIn.includes(inputDevice) ? inputDevice : (lacksOwn.value && pluggedIn[0]) || "",
        echoCancellation,
        autoGainControl: autoGain,
        noiseSuppression: noise === "standard" || (noise === "strong" && suppressorFailed),
        channelCount: 1,
        sampleRate: 48_000,
        latency: 0.01,
    };
}

interface Capture {
    stream: MediaStream;
    asked: ReturnType<typeof constraints>;
}

async function capture(wanted: () => Capture["asked"]): Promise<Capture> {
    await askForOwn();
    if (voiceSettings.inputDevice || lacksOwn.value) await readDevices();
    const asked = wanted();
    const { device, ...rest } = asked;
    try {
        if (!device && lacksOwn.value) throw new DOMException("None is plugged in", "NotFoundError");
        const audio = { ...rest, ...exactly("audioinput", device) };
        return { asked, stream: await navigator.mediaDevices.getUserMedia({ audio }) };
    } catch (failure) {
        // One that was pulled out this very moment stays the chosen one.
        if (device) await readDevices();
        if (wanted().device === device) throw failure;
        return capture(wanted);
    }
}

let question: Promise<void> | null = null;

/** One at a time: a sound server that hangs gathers no questions. */
function askForOwn() {
    return (question ??= (async () => {
        lacksOwn.value = await invoke("desktop_lacks", { what: "microphone" }).catch(() => false);
        question = null;
    })());
}

function stop(stream: MediaStream) {
    for (const track of stream.getTracks()) track.stop();
}

// The engine changes nothing about a capture that runs, and hands out the old one for as long as it does: so it is
// stopped, and made anew. The same follows when the device is unplugged.
function followDevice(first: Capture, wanted: () => Capture["asked"], into: AudioNode, gone: Ref<boolean>) {
    let current = first;
    let source: AudioNode | undefined;
    let changing = Promise.resolve();
    let closed = false;
    let moved = false;

    function use(next: Capture) {
        if (closed) return stop(next.stream);
        current = next;
        gone.value = false;
        source?.disconnect();
        source = new MediaStreamAudioSourceNode(into.context as AudioContext, { mediaStream: next.stream });
        source.connect(into);
        next.stream.getTracks()[0]!.onended = change;
    }

    async function reopen() {
        const same = JSON.stringify(wanted()) === JSON.stringify(current.asked);
        if (closed || (same && !moved && current.stream.active)) return;
        moved = false;
        stop(current.stream);
        try {
            use(await capture(wanted));
        } catch {
            const { device } = wanted();
            const working = current.asked.device;
            const isChosen = device !== "" && device === voiceSettings.inputDevice;
            gone.value = !isChosen;
            if (isChosen) voiceSettings.inputDevice = device === working ? "" : working;
        }
    }

    function change() {
        changing = changing.then(reopen);
    }

    use(first);
    watch(() => JSON.stringify(wanted()), change, { immediate: true });
    // The system may turn to a new one by itself, and take a capture of the chosen one along.
    watch(
        () => devicesOf("audioinput").size,
        (count, before) => {
            if (count <= before || !current.asked.device) return;
            moved = true;
            change();
        },
    );
    watch(lacksOwn, () => {
        moved = true;
        change();
    });
    // This page may not have looked yet, or not since it was plugged in.
    watch(
        () => voiceSettings.inputDevice,
        (chosen) => void (chosen && readDevices()),
    );
    navigator.mediaDevices.addEventListener("devicechange", change);
    // By itself the engine hears of cables only: it notices what comes and goes without one when it lists all devices. To
    // ask for a missing one would cost less time, but a quarter of a gigabyte in a long call. Who chose a device may have a
    // loose contact; elsewhere the system turns to another one by itself, and there is only to tell that none is left.
    let looks = 0;
    const looking = setInterval(async () => {
        const isAwaited = voiceSettings.inputDevice || voiceSettings.outputDevice || gone.value || lacksOwn.value;
        const isFourth = ++looks % 4 === 0;
        if (!isAwaited && !isFourth) return;
        const devices = await navigator.mediaDevices.enumerateDevices().catch(() => null);
        const isOpen = current.stream.active;
        if (!devices || devices.some(({ kind }) => kind === "audioinput") === isOpen) return;
        // Either the last one went while the engine was looking, and it goes on with what the speakers play; or the system
        // has turned back to one that was there all along, of which no event tells.
        if (isOpen) moved = true;
        if (isOpen || isFourth) change();
    }, BETWEEN_LOOKS);
    const asking = setInterval(askForOwn, BETWEEN_QUESTIONS);
    onScopeDispose(() => {
        closed = true;
        clearInterval(asking);
        // Whoever calls again at once may have pulled out the speakers in between.
        setTimeout(clearInterval, STREAM_IS_KEPT, looking);
        navigator.mediaDevices.removeEventListener("devicechange", change);
        stop(current.stream);
    });
}

// Until the suppressor has loaded, the sound goes past it: no call waits for it.
function followSuppression(input: AudioNode, output: AudioNode, suppression: { failed: boolean }) {
    const fail = () => (suppression.failed = true);
    input.connect(output);
    watch(
        () => voiceSettings.noise === "strong" && !suppression.failed,
        async (isWanted, _, onCleanup) => {
            if (!isWanted) return;
            let suppressor: Suppressor | undefined;
            let over = false;
            onCleanup(() => {
                over = true;
                suppressor?.remove();
                input.connect(output);
            });
            suppressor = await addSuppressor(input, fail).catch(() => void fail());
            if (over || !suppressor) return suppressor?.remove();
            input.disconnect(output);
            suppressor.output.connect(output);
        },
        { immediate: true },
    );
}

// Through an element: only those can be sent to the chosen speakers. Whoever tries the microphone in a voice channel has
// two open, which would sound hollow together: the newer is heard.
function followMonitoring(voice: AudioNode, stream: MediaStream) {
    watch(
        () => monitoring.value && openMicrophones.at(-1)?.stream === stream,
        (on, _, onCleanup) => {
            if (!on) return;
            const heard = new MediaStreamAudioDestinationNode(voice.context as AudioContext);
            const element = new Audio();
            Object.assign(element, { srcObject: heard.stream, autoplay: true });
            voice.connect(heard);
            const stopTuning = onTuning(() => {
                element.volume = voiceSettings.monitorVolume / 100;
                void applySink(element);
            });
            onCleanup(() => {
                stopTuning();
                voice.disconnect(heard);
                element.srcObject = null;
            });
        },
        { immediate: true },
    );
}

// Where the gate does not load, the voice goes out ungated and is only measured. So it does until the gate has something
// to do: with a worklet, the whole sound moves to a further thread and stays there.
function makeGate(input: AudioNode, raw: AudioNode, output: AudioNode, level: () => number, meter: Microphone["meter"]) {
    const measuring = setInterval(() => (meter.open = (meter.level = level()) > meter.threshold), 50);
    input.connect(output);
    let loading: Promise<AudioWorkletNode | undefined> | undefined;

    async function load() {
        await input.context.audioWorklet.addModule(gateWorklet);
        const gate = new AudioWorkletNode(input.context, "pexlo-voice-gate", { numberOfInputs: 2, outputChannelCount: [1] });
        gate.port.onmessage = ({ data: { level, open, threshold } }) => Object.assign(meter, { level, open, threshold });
        clearInterval(measuring);
        input.disconnect(output);
        input.connect(gate, 0, 0).connect(output);
        raw.connect(gate, 0, 1);
        return gate;
    }

    return {
        async tune() {
            const { gate: mode, gateDb: manualDb, inputVolume } = voiceSettings;
            // An open gate still softens what was made too loud.
            if (mode !== "off" || inputVolume > 100) loading ??= load().catch(() => undefined);
            (await loading)?.port.postMessage({ mode, manualDb });
        },
        async remove() {
            clearInterval(measuring);
            (await loading)?.port.close();
        },
    };
}
