// A share on its way through one connection.

import type { ShareSender } from "./cardPictures";
import type { OpenShare } from "./openShare";
import { frameRateOf, limitsOf } from "./quality";

const ENCODER_PATIENCE = 5000;

/** Until the returned function is called. `negotiate` makes a new offer. */
export function sendShare(connection: RTCPeerConnection, share: OpenShare, quality: string, negotiate: () => void) {
    const { stream } = share;
    // Lines of their own, which the next share uses again once they are stopped. Tracks that are only added and
    // removed leave theirs in every later offer, and after three shares that is too long to be sent.
    const send = (track: MediaStreamTrack) => connection.addTransceiver(track, { direction: "sendonly", streams: [stream] });
    const transceiver = send(stream.getVideoTracks()[0]!);
    const sounds = stream.getAudioTracks().map(send);
    const video: ShareSender = transceiver.sender;
    share.carry(video);
    let over = false;

    // An engine may offer H.264 and then find no encoder for it. Its time counts from the other side's answer.
    let watch: ReturnType<typeof setTimeout> | undefined;
    let inDoubt = preferH264(transceiver, true);
    function watchEncoder() {
        clearTimeout(watch);
        if (inDoubt) watch = setTimeout(() => void checkEncoder().catch(() => {}), ENCODER_PATIENCE);
    }
    async function checkEncoder() {
        let stuck = false;
        (await video.getStats()).forEach((entry) => (stuck ||= entry.type === "outbound-rtp" && !entry.framesEncoded));
        const chosen = video.getParameters().codecs.length > 0;
        inDoubt = !chosen;
        if (stuck && chosen && !over && !video.pexloEncodedOnce && preferH264(transceiver, false)) negotiate();
    }

    async function adjust(sender: RTCRtpSender, encoding: RTCRtpEncodingParameters, more?: Partial<RTCRtpSendParameters>) {
        for (let attempt = 1; attempt <= 3 && !over; attempt++) {
            try {
                const parameters = Object.assign(sender.getParameters(), more);
                Object.assign(parameters.encodings[0]!, encoding);
                return await sender.setParameters(parameters);
            } catch {
                await new Promise((resolve) => setTimeout(resolve, 600 * attempt));
            }
        }
    }

    // The voice comes first, then the share's sound, then its picture.
    function tune() {
        if (connection.signalingState !== "stable") return;
        watchEncoder();
        const rate = frameRateOf(quality);
        const { maxBitrate, maxFramerate } = limitsOf(quality);
        const fromCard = video.pexloEncodedOnce;
        void adjust(
            video,
            { maxBitrate, maxFramerate: fromCard ? 2 * rate : maxFramerate, priority: "low", networkPriority: "low" },
            { degradationPreference: fromCard || rate >= 60 ? "maintain-framerate" : "maintain-resolution" },
        );
        for (const sound of sounds)
            void adjust(sound.sender, { maxBitrate: 128_000, priority: "medium", networkPriority: "medium" });
    }
    tune();
    connection.addEventListener("signalingstatechange", tune);

    return () => {
        over = true;
        clearTimeout(watch);
        connection.removeEventListener("signalingstatechange", tune);
        share.stop();
        for (const line of [transceiver, ...sounds]) retire(connection, line);
    };
}

/** The engine asks for offers without end when a line is stopped that the other side has never heard of. */
function retire(connection: RTCPeerConnection, line: RTCRtpTransceiver) {
    if (connection.signalingState === "closed") return;
    const stop = () => {
        if (connection.signalingState !== "stable" || line.mid === null) return;
        connection.removeEventListener("signalingstatechange", stop);
        line.stop();
    };
    line.direction = "inactive";
    connection.addEventListener("signalingstatechange", stop);
    stop();
}

/** False where there is no H.264, or no choosing. */
function preferH264(transceiver: RTCRtpTransceiver, first: boolean) {
    const codecs = RTCRtpSender.getCapabilities("video")?.codecs ?? [];
    const rank = ({ sdpFmtpLine: line = "" }: RTCRtpCodec) =>
        (line.includes("packetization-mode=1") ? 0 : 3) +
        (line.includes("level-id=64") ? 0 : line.includes("level-id=4d") ? 1 : 2);
    const h264 = codecs.filter(({ mimeType }) => mimeType.toLowerCase() === "video/h264").sort((a, b) => rank(a) - rank(b));
    const others = codecs.filter((codec) => !h264.includes(codec));
    try {
        transceiver.setCodecPreferences(first ? [...h264, ...others] : [...others, ...h264]);
        return h264.length > 0;
    } catch {
        return false;
    }
}

/** For the other side's description. Without it the engine takes twenty seconds to reach a sharp picture. */
export function withStartBitrate(sdp: string, quality: string) {
    const parameter = `x-google-start-bitrate=${Math.round((0.75 * limitsOf(quality).maxBitrate) / 1000)}`;
    const rewrite = (section: string) => {
        for (const [line, type] of section.matchAll(/^a=rtpmap:(\d+) (?:H264|VP8|VP9|AV1)\/.*$/gim)) {
            const format = new RegExp(`^a=fmtp:${type} .*$`, "m");
            section = format.test(section)
                ? section.replace(format, (own) => (own.includes("start-bitrate") ? own : `${own};${parameter}`))
                : section.replace(line, () => `${line}\r\na=fmtp:${type} ${parameter}`);
        }
        return section;
    };
    return sdp
        .split(/^(?=m=)/m)
        .map((section) => (section.startsWith("m=video") ? rewrite(section) : section))
        .join("");
}
