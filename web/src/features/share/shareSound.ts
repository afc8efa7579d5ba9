/** A track that plays the pieces of a share's sound; none where the engine cannot make one. */
export async function openShareSound() {
    let context: AudioContext | undefined;
    const close = () => void context?.close().catch(() => {});
    try {
        context = new AudioContext({ sampleRate: 48000, latencyHint: "interactive" });
        await context.audioWorklet.addModule("/share-audio.worklet.js");
        const player = new AudioWorkletNode(context, "pexlo-share-sound", { numberOfInputs: 0, outputChannelCount: [2] });
        const destination = context.createMediaStreamDestination();
        player.connect(destination);
        context.resume().catch(() => {});
        const track = destination.stream.getAudioTracks()[0]!;
        track.contentHint = "music";
        return {
            track,
            play: (pcm: ArrayBuffer) => player.port.postMessage({ pcm }, [pcm]),
            stop() {
                track.stop();
                close();
            },
        };
    } catch {
        close();
        return null;
    }
}
