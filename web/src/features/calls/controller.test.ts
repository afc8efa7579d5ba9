import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeNative } from "../../../tests/native";
import type { ShareChoice } from "../share/choices";
import type { CallAdapter } from "./adapter";

const native = fakeNative({ call_person: () => ({ username: "kora", displayName: "Kora" }), app_state: () => ({}) });
const { CallController } = await import("./controller");
const { CallShare } = await import("../share/callShare");
const { useCall } = await import("./useCall");
const { effectScope } = await import("vue");

const OPUS = "a=rtpmap:111 opus/48000/2\r\na=fmtp:111 minptime=10\r\na=fmtp:63 111/111\r\n";

class Connection {
    connectionState = "new";
    signalingState = "stable";
    remoteDescription: unknown = null;
    candidates: unknown[] = [];
    restarts = 0;
    made = 0;
    video = false;
    ontrack = (_: object) => {};
    onnegotiationneeded = () => {};
    onconnectionstatechange = () => {};

    addTrack() {
        queueMicrotask(() => this.onnegotiationneeded());
        return { getParameters: () => ({}), setParameters: async () => {} };
    }
    addTransceiver() {
        this.video = true;
        if (this.signalingState === "stable") queueMicrotask(() => this.onnegotiationneeded());
        const sender = { getStats: async () => [], getParameters: () => ({ codecs: [] }) };
        const end = () => (this.video = false);
        return Object.defineProperty({ sender, setCodecPreferences() {}, stop() {} }, "direction", { set: end });
    }
    addEventListener() {}
    removeEventListener() {}
    // Each has a number of its own.
    createAnswer = async () => ({ sdp: `${OPUS}o=${++this.made}` });
    createOffer = async () => ({ sdp: `${OPUS}o=${++this.made}${this.video ? "m=video" : ""}` });
    async setLocalDescription({ type }: { type: string }) {
        this.signalingState = type === "offer" ? "have-local-offer" : "stable"; // also after a "rollback"
    }
    setRemoteDescription = async (description: { type: string; sdp: string }) => {
        this.remoteDescription = description;
        if (description.sdp.includes("m=video")) this.ontrack({ track: { kind: "video" }, streams: [] });
        this.signalingState = description.type === "offer" ? "have-remote-offer" : "stable";
    };
    addIceCandidate = async (candidate: unknown) => void this.candidates.push(candidate);
    restartIce = () => this.restarts++;
    close() {}
    become(state: string) {
        this.connectionState = state;
        this.onconnectionstatechange();
    }
}

/** What the outside sees of one side. */
function outside() {
    const world = {
        told: [] as string[],
        payloads: [] as (string | undefined)[],
        tone: "none",
        active: null as string | null,
        microphones: 0,
        connection: new Connection(),
    };
    const adapter: CallAdapter = {
        signal: async (_, kind, payload) => void (world.told.push(kind), world.payloads.push(payload)),
        tone: (name) => (world.tone = name),
        setActive: (id) => (id || world.told.push("over"), (world.active = id)),
        ice: async () => ({}),
        async microphone() {
            world.microphones++;
            const stream = { getTracks: () => [{}] } as unknown as MediaStream;
            return { stream, measure: () => () => 0, close: () => world.microphones-- };
        },
        connection: () => (world.connection = new Connection()) as unknown as RTCPeerConnection,
    };
    return { world, adapter };
}

let lastId = 0;
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const signal = (callId: string, kind: string, payload: string | null = null) => ({
    id: ++lastId,
    from: "kora",
    callId,
    kind,
    payload,
});

function side() {
    const { world, adapter } = outside();
    const controller = new CallController(adapter);
    async function hear(kind: string, payload?: string, callId = controller.state.callId ?? "their-call") {
        controller.handle(signal(callId, kind, payload));
        await pass();
    }
    const steps: Record<string, () => unknown> = {
        start: () => controller.start(),
        answer: () => controller.accept(),
        leave: () => controller.hangup(),
    };
    /** Own steps, what the other side says, states of the connection, and seconds that pass. */
    async function play(script: string) {
        for (const step of script.split(" ")) {
            if (step in steps) void steps[step]!();
            else if (/^\d/.test(step)) await pass(Number(step) * 1000);
            else if (/^(connected|disconnected|failed)$/.test(step)) {
                if (world.connection.signalingState === "have-local-offer") await hear("answer", '{"sdp":"theirs"}');
                world.connection.become(step);
            } else await hear(step);
            await pass();
        }
    }
    return { world, adapter, controller, hear, play };
}

beforeEach(
    () => void vi.useFakeTimers({ toFake: ["setTimeout", "setInterval", "clearTimeout", "clearInterval", "performance"] }),
);
afterEach(() => void vi.useRealTimers());

test.each([
    ["start 45", "invite, over", "No answer"],
    ["start leave", "invite, over", null],
    ["start decline", "invite, over", "Call declined"],
    ["start busy", "invite, over", "Busy"],
    ["start accept connected 75 leave", "invite, offer, over", "Call ended"],
    ["start accept connected decline busy 3 hangup hangup", "invite, offer, over", "Call ended"],
    ["start accept connected disconnected 11 connected 9 leave", "invite, offer, over", "Call ended"],
    ["start accept connected disconnected 10 failed 2", "invite, offer, over", "The connection was lost."],
    ["start accept connected disconnected connected disconnected 12", "invite, offer, over", /was lost/],
    ["start accept failed failed", "invite, offer, over", /could not be connected/],
    ["start accept 45", "invite, offer, offer, offer, over", /could not be connected/],
    ["invite 45", "", null],
    ["invite cancel", "", "Missed call"],
    ["invite leave", "", null],
    ["invite answer connected 5 leave", "accept, over", "Call ended"],
])("%s", async (script, told, said) => {
    const { world, controller, play } = side();
    await play(script);
    expect(world.told.join(", ")).toBe(told);
    expect(controller.state.problem ?? controller.state.note).toEqual(
        said instanceof RegExp ? expect.stringMatching(said) : said,
    );
    expect(world).toMatchObject({ active: null, microphones: 0, tone: script.includes("connected") ? "ended" : "none" });
    expect(controller.state.phase).toBe("idle");
});

/** Two people, and a service that takes no signals of one kind. */
function pair() {
    const track = { addEventListener() {} };
    const stream = { getVideoTracks: () => [track], getAudioTracks: () => [] } as unknown as MediaStream;
    const open = async () => ({ stream, sound: false, carry() {}, stop() {} });
    vi.stubGlobal("MediaStream", class {});
    vi.stubGlobal("RTCRtpSender", { getCapabilities: () => null });
    const line = { refused: "" };
    const [caller, callee] = [outside(), outside()].map(({ world, adapter }) => ({
        world,
        adapter,
        controller: new CallController(adapter, new CallShare(open)),
    }));
    for (const [own, other] of [
        [caller!, callee!],
        [callee!, caller!],
    ] as const) {
        own.adapter.signal = async (id, kind, payload) => {
            if (kind === line.refused) throw "offline";
            other.controller.handle(signal(id, kind, payload));
        };
        own.adapter.setActive = (id) => {
            if (!id) other.controller.handle(signal(own.world.active!, "hangup"));
            own.world.active = id;
        };
    }
    async function call() {
        void caller!.controller.start();
        await pass();
        void callee!.controller.accept();
        await pass();
        for (const { world, controller } of [caller!, callee!])
            if (controller.state.phase === "connecting") world.connection.become("connected");
    }
    return { line, call, caller: caller!.controller, callee: callee!.controller };
}

const UNREACHABLE = "Pexlo could not be reached. Check the connection.";

test.each([
    ["invite", UNREACHABLE, null],
    ["accept", "Call ended", UNREACHABLE],
    ["offer", UNREACHABLE, "Call ended"],
    ["answer", "Call ended", UNREACHABLE],
])('without any "%s" no call comes about, and both sides say so', async (refused, callerSays, calleeSays) => {
    const { line, call, caller, callee } = pair();
    line.refused = refused;
    await call();
    const says = ({ state }: typeof caller) => state.problem ?? state.note;
    expect([caller.state.phase, says(caller), callee.state.phase, says(callee)]).toEqual([
        "idle",
        callerSays,
        "idle",
        calleeSays,
    ]);
});

test.each([
    ["offer", UNREACHABLE, "The shared screen did not get through."],
    ["answer", UNREACHABLE, UNREACHABLE],
    ["state", null, null],
])(
    'without any "%s" a share is seen, or both sides say that it is not, and the next one is',
    async (refused, ownSays, otherSays) => {
        const { line, call, caller, callee } = pair();
        await call();
        const seen = () => [caller.share.state.sharing, callee.share.state.remoteVideo !== null];
        const choice = { quality: "fhd30" } as ShareChoice;
        line.refused = refused;
        await caller.startShare(choice);
        await pass(15_000);
        expect([caller.state.problem, callee.state.problem]).toEqual([ownSays, otherSays]);
        expect(seen()).toEqual(ownSays ? [false, false] : [true, true]);

        line.refused = "";
        await pass(15_000);
        caller.share.stop();
        await pass();
        expect(seen()).toEqual([false, false]);
        await caller.startShare(choice);
        await pass();
        expect([...seen(), caller.state.problem, callee.state.problem]).toEqual([true, true, null, null]);
    },
);

test("of several PCs that answer, the caller names the first, and another one says so", async () => {
    const caller = side();
    await caller.play("start");
    for (const pc of ["first", "second"]) await caller.hear("accept", pc);
    expect(JSON.parse(caller.world.payloads[1]!).accepted).toBe("first");

    const callee = side();
    await callee.play("invite answer");
    await callee.hear("cancel", '{"accepted":"first"}');
    expect(callee.controller.state.note).toBe("Answered on another PC");
});

test("a microphone that opens after the call has ended is closed again", async () => {
    const { world, adapter, play } = side();
    const open = adapter.microphone;
    adapter.microphone = () => new Promise((opened) => setTimeout(opened, 1000)).then(open);
    await play("invite answer cancel 2 start leave 2");
    expect(world).toMatchObject({ told: ["over", "over"], microphones: 0, active: null });
});

test("who cannot take the call says so, and the caller is not left waiting", async () => {
    const { world, adapter, controller, play } = side();
    adapter.ice = () => Promise.reject("offline");
    await play("invite answer");
    expect(controller.state.problem).toBe("Pexlo could not be reached. Check the connection.");
    adapter.microphone = () => Promise.reject({ name: "NotFoundError" });
    await play("invite answer");
    expect(controller.state.problem).toBe("No microphone was found. Plug one in and try again.");
    expect(world.told).toEqual(["over", "over"]);
});

test("signals of other calls, and senseless ones, leave the call alone", async () => {
    const { world, controller, hear, play } = side();
    await play("invite answer connected");
    await hear("hangup", undefined, "other-call");
    await hear("invite");
    for (const kind of ["offer", "answer", "state"])
        for (const payload of [undefined, "{", "null", "7", '{"sdp":1,"muted":1}']) await hear(kind, payload);
    const invitation = signal("other-call", "invite");
    controller.handle(invitation);
    controller.handle(invitation);
    await hear("state", '{"muted":true}');
    expect(controller.state).toMatchObject({ phase: "connected", remoteMuted: true });
    expect(world.told).toEqual(["accept", "busy"]);
});

test("candidates wait for their description, and of two offers at once the caller's holds", async () => {
    const offer = JSON.stringify({ type: "offer", sdp: "theirs" });
    const callee = side();
    await callee.play("invite answer");
    await callee.hear("candidate", '{"candidate":"early"}');
    expect(callee.world.connection.candidates).toEqual([]);
    await callee.hear("offer", offer);
    expect(callee.world.connection.candidates).toEqual([{ candidate: "early" }]);
    expect(JSON.parse(callee.world.payloads[1]!).sdp).toContain(OPUS.replace("=10", "=10;stereo=1;sprop-stereo=1"));
    callee.world.connection.onnegotiationneeded();
    await pass();
    await callee.hear("offer", offer);
    expect(callee.world.told).toEqual(["accept", "answer", "offer", "answer"]);

    const caller = side();
    await caller.play("start accept");
    await caller.hear("offer", offer);
    expect(caller.world.told).toEqual(["invite", "offer"]);
});

test("what a closed connection never answers does not hold up the next call", async () => {
    const { world, controller, hear, play } = side();
    await play("invite answer");
    world.connection.setRemoteDescription = () => new Promise(() => {});
    await hear("offer", '{"sdp":""}');
    await play("leave invite");
    expect(controller.state.phase).toBe("ringing");
});

test("the window takes what waited for it, and closes after the call unless the next one has begun", async () => {
    const { world, adapter } = outside();
    const closed = () => native.calls.some(([command]) => command === "window_control");
    native.answers.call_drain = () => ({ signals: [signal("their-call", "invite")], accepted: "their-call" });
    const { state } = effectScope().run(() => useCall("kora", "answer", adapter))!;
    await pass();
    native.emit("call:signal", { ...signal("their-call", "hangup"), from: "sam" });
    await pass();
    expect(state.phase).toBe("connecting");

    native.emit("keybind", "leave");
    await pass(2000);
    native.emit("call:wanted", "voice");
    await pass(5000);
    expect([state.phase, closed()]).toEqual(["calling", false]);

    native.emit("keybind", "leave");
    await pass(2200);
    expect(closed()).toBe(true);
    expect(world.told).toEqual(["accept", "over", "invite", "over"]);
});
