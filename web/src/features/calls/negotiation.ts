// Offers, answers and candidates of one connection. Either side may offer at any time: when both do, the caller's holds.

type Kind = "offer" | "answer";

interface Surroundings {
    /** False when it could not be said. */
    say(kind: Kind | "candidate", payload: object): Promise<boolean>;
    /** For every description that the other side sends. */
    rewrite(sdp: string): string;
    /** Our description has not come through. */
    unheard(kind: Kind): void;
    /** Our offer has, and for long there was no answer. */
    unanswered(): void;
}

const ANSWER_TIME = 15_000;
const REST = 1000;

const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

export class Negotiation {
    private offering = false;
    /** The first offer is the caller's. */
    private holdsOffers: boolean;
    /** Said, and not answered yet. */
    private offered?: RTCSessionDescriptionInit;
    private answered?: RTCSessionDescriptionInit;
    /** The last of each kind: a signal whose receipt was lost is said again. */
    private taken = { offer: "", answer: "" };
    private waiting: RTCIceCandidateInit[] = [];

    constructor(
        private readonly connection: RTCPeerConnection,
        private readonly isCaller: boolean,
        private readonly outside: Surroundings,
    ) {
        this.holdsOffers = !isCaller;
        connection.onnegotiationneeded = () => void this.offer();
        connection.onicecandidate = ({ candidate }) => candidate && void outside.say("candidate", candidate);
    }

    async offer() {
        if (this.holdsOffers || this.offering) return;
        this.offering = true;
        try {
            this.offered = await this.describe("offer", await this.connection.createOffer());
            void this.sayUntilAnswered(this.offered);
        } catch {
            // The other side's offer came in between; the connection asks again when it still needs one.
        }
        this.offering = false;
    }

    /** Rejects what makes no sense, which leaves the connection as it was. */
    async takeDescription(type: Kind, sdp: string) {
        if (sdp === this.taken[type]) return void (type === "offer" && this.sayAnswer());
        const collides = type === "offer" && (this.offering || this.connection.signalingState !== "stable");
        if (collides && this.isCaller) return;
        await this.connection.setRemoteDescription({ type, sdp: this.outside.rewrite(sdp) });
        this.taken[type] = sdp;
        this.offered = undefined;
        for (const candidate of this.waiting.splice(0)) await this.connection.addIceCandidate(candidate).catch(() => {});
        if (type === "answer") return;
        this.holdsOffers = false;
        this.answered = await this.describe("answer", await this.connection.createAnswer());
        void this.sayAnswer();
    }

    async takeCandidate(candidate: RTCIceCandidateInit) {
        if (this.connection.remoteDescription) await this.connection.addIceCandidate(candidate);
        else this.waiting.push(candidate);
    }

    private async describe(type: Kind, { sdp = "" }: RTCSessionDescriptionInit) {
        const description = { type, sdp: withStereoVoice(sdp) };
        await this.connection.setLocalDescription(description);
        return description;
    }

    /** The other side may have taken it while its answer was lost. So it stands, and is said again. */
    private async sayUntilAnswered(offer: RTCSessionDescriptionInit) {
        while (await this.outside.say("offer", offer)) {
            await wait(ANSWER_TIME);
            if (this.offered !== offer) return;
            this.outside.unanswered();
        }
        if (this.offered !== offer) return;
        this.outside.unheard("offer");
        // As long as it stood, the other side's offers would be taken for a collision.
        this.offered = undefined;
        this.holdsOffers = true;
        await this.connection.setLocalDescription({ type: "rollback" }).catch(() => {});
        // The need for it is still there, and a service may refuse at once.
        await wait(REST);
        this.holdsOffers = false;
        void this.offer();
    }

    private async sayAnswer() {
        if (!(await this.outside.say("answer", this.answered!))) this.outside.unheard("answer");
    }
}

export function withStereoVoice(sdp: string) {
    const opus = [...sdp.matchAll(/^a=rtpmap:(\d+) opus\/48000\/2/gim)].map(([, type]) => type);
    return sdp.replace(/^a=fmtp:(\d+) .*$/gm, (line, type) =>
        opus.includes(type) && !line.includes("stereo=1") ? `${line};stereo=1;sprop-stereo=1` : line,
    );
}
