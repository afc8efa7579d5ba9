import { afterEach, expect, test, vi } from "vitest";
import type { OpenShare } from "./openShare";
import { sendShare, withStartBitrate } from "./sending";

afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
});

test("every video codec gets a start bitrate, once", () => {
    const lines = (...all: string[]) => `${all.join("\r\n")}\r\n`;
    const start = "x-google-start-bitrate=3750";
    const audio = ["m=audio 9", "a=rtpmap:96 opus/48000/2", "a=fmtp:96 minptime=10", "m=video 9", "a=rtpmap:96 VP8/90000"];
    const rest = ["a=rtpmap:9 rtx/90000", "a=fmtp:9 apt=96", "a=rtpmap:102 H264/90000"];
    const rewritten = lines(...audio, `a=fmtp:96 ${start}`, ...rest, `a=fmtp:102 packetization-mode=1;${start}`);
    expect(withStartBitrate(lines(...audio, ...rest, "a=fmtp:102 packetization-mode=1"), "fhd30")).toBe(rewritten);
    expect(withStartBitrate(rewritten, "hd30")).toBe(rewritten);
});

test.each([
    [0, ["VP8", "high", "plain", "mode 0"], 1],
    [3, ["high", "plain", "mode 0", "VP8"], 0],
])("H.264 goes first, and with %i encoded frames 5 s after the answer the order is %j", async (framesEncoded, order, offers) => {
    vi.useFakeTimers();
    const h264 = (name: string, sdpFmtpLine: string) => ({ name, mimeType: "video/H264", sdpFmtpLine });
    const codecs = [
        { name: "VP8", mimeType: "video/VP8" },
        h264("mode 0", "packetization-mode=0;profile-level-id=640c1f"),
        h264("plain", "packetization-mode=1;profile-level-id=42e01f"),
        h264("high", "packetization-mode=1;profile-level-id=640c1f"),
    ];
    vi.stubGlobal("RTCRtpSender", { getCapabilities: () => ({ codecs }) });
    const sender = {
        getStats: async () => [{ type: "outbound-rtp", framesEncoded }],
        getParameters: () => ({ codecs, encodings: [{}] }),
        setParameters: vi.fn().mockRejectedValueOnce("too early"),
    };
    let preferred: string[] = [];
    let answer!: () => void;
    const connection = {
        signalingState: "stable",
        addTransceiver: () => ({
            sender,
            setCodecPreferences: (all: typeof codecs) => (preferred = all.map(({ name }) => name)),
        }),
        addEventListener: (_: string, listener: () => void) => (answer = listener),
    };
    const share = { stream: { getVideoTracks: () => [{}], getAudioTracks: () => [] }, carry() {} };
    const negotiate = vi.fn();

    sendShare(connection as unknown as RTCPeerConnection, share as unknown as OpenShare, "qhd60", negotiate);
    await vi.advanceTimersByTimeAsync(4000);
    answer();
    await vi.advanceTimersByTimeAsync(4999);
    expect(negotiate).not.toHaveBeenCalled();
    await vi.advanceTimersByTimeAsync(1);
    expect([preferred, negotiate.mock.calls.length]).toEqual([order, offers]);
    expect(sender.setParameters.mock.calls[1]![0]).toMatchObject({
        encodings: [{ maxBitrate: 12e6, maxFramerate: 60 }],
        degradationPreference: "maintain-framerate",
    });
});

test("a line that the other side has never heard of is stopped once it has", () => {
    vi.stubGlobal("RTCRtpSender", { getCapabilities: () => null });
    const sender = { getParameters: () => ({ encodings: [{}] }), setParameters: async () => {} };
    const line = { sender, mid: null as string | null, setCodecPreferences() {}, stop: vi.fn() };
    const connection = Object.assign(new EventTarget(), { signalingState: "stable", addTransceiver: () => line });
    const become = (signalingState: string) => {
        connection.signalingState = signalingState;
        connection.dispatchEvent(new Event("signalingstatechange"));
    };
    const share = { stream: { getVideoTracks: () => [{}], getAudioTracks: () => [] }, carry() {}, stop() {} };
    const end = sendShare(connection as unknown as RTCPeerConnection, share as unknown as OpenShare, "fhd30", () => {});
    end();
    line.mid = "1";
    become("have-local-offer");
    expect(line.stop).not.toHaveBeenCalled();
    become("stable");
    expect(line.stop).toHaveBeenCalledOnce();
});
