// Offers, answers and candidates of one connection. Either side may offer at any time: when both do, the caller's holds.

type Send = (kind: "offer" | "answer" | "candidate", payload: unknown) => void;

export class Negotiation {
    private offering = false;
    /** The first offer is the caller's. */
    private holdsOffers: boolean;
    private waiting: RTCIceCandidateInit[] = [];

    constructor(
        private readonly connection: RTCPeerConnection,
        private readonly isCaller: boolean,
        private readonly send: Send,
    ) {
        this.holdsOffers = !isCaller;
        connection.onnegotiationneeded = () => void this.offer();
        connection.onicecandidate = ({ candidate }) => candidate && send("candidate", candidate);
    }

    async offer() {
        if (this.holdsOffers || this.offering) return;
        this.offering = true;
        try {
            await this.describe("offer", await this.connection.createOffer());
        } catch {
            // The other side's offer came in between; the connection asks again when it still needs one.
        }
        this.offering = false;
    }

    /** Rejects what makes no sense, which leaves the connection as it was. */
    async takeDescription(type: "offer" | "answer", sdp: string) {
        const collides = type === "offer" && (this.offering || this.connection.signalingState !== "stable");
        if (collides && this.isCaller) return;
        await this.connection.setRemoteDescription({ type, sdp });
        for (const candidate of this.waiting.splice(0)) await this.connection.addIceCandidate(candidate).catch(() => {});
        if (type === "answer") return;
        this.holdsOffers = false;
        await this.describe("answer", await this.connection.createAnswer());
    }

    async takeCandidate(candidate: RTCIceCandidateInit) {
        if (this.connection.remoteDescription) await this.connection.addIceCandidate(candidate);
        else this.waiting.push(candidate);
    }

    private async describe(type: "offer" | "answer", { sdp = "" }: RTCSessionDescriptionInit) {
        const description = { type, sdp: withStereoVoice(sdp) };
        await this.connection.setLocalDescription(description);
        this.send(type, description);
    }
}

export function withStereoVoice(sdp: string) {
    const opus = [...sdp.matchAll(/^a=rtpmap:(\d+) opus\/48000\/2/gim)].map(([, type]) => type);
    return sdp.replace(/^a=fmtp:(\d+) .*$/gm, (line, type) =>
        opus.includes(type) && !line.includes("stereo=1") ? `${line};stereo=1;sprop-stereo=1` : line,
    );
}
