import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeNative } from "../../../tests/native";
import type { CallAdapter } from "./adapter";

const native = fakeNative({ call_person: () => ({ username: "kora", displayName: "Kora" }), app_state: () => ({}) });
const { CallController } = await import("./controller");
const { useCall } = await import("./useCall");
const { effectScope } = await import("vue");

const OPUS = "a=rtpmap:111 opus/48000/2\r\na=fmtp:111 minptime=10\r\na=fmtp:63 111/111\r\n";

class Connection {
    connectionState = "new";
    signalingState = "stable";
    remoteDescription: unknown = null;
    candidates: unknown[] = [];
    restarts = 0;
    onnegotiationneeded = () => {};
    onconnectionstatechange = () => {};

    addTrack() {
        queueMicrotask(() => this.onnegotiationneeded());
        return { getParameters: () => ({}), setParameters: async () => {} };
    }
    createOffer = async () => ({ sdp: OPUS });
    createAnswer = async () => ({ sdp: OPUS });
    async setLocalDescription({ type }: { type: string }) {
        this.signalingState = type === "offer" ? "have-local-offer" : "stable";
    }
    setRemoteDescription = async (description: unknown) => void (this.remoteDescription = description);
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
        record: (_, outcome, seconds) => world.told.push(`record ${outcome} ${seconds}`),
        tone: (name) => (world.tone = name),
        setActive: (id) => (world.active = id),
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
            else if (/^(connected|disconnected|failed)$/.test(step)) world.connection.become(step);
            else await hear(step);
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
    ["start 45", "invite, cancel, record missed 0", "No answer"],
    ["start leave", "invite, cancel, record missed 0", null],
    ["start decline", "invite", "Call declined"],
    ["start busy", "invite, record missed 0", "Busy"],
    ["start accept connected 75 leave", "invite, offer, hangup, record ended 75", "Call ended"],
    ["start accept connected decline busy 3 hangup hangup", "invite, offer, record ended 3", "Call ended"],
    ["start accept connected disconnected 11 connected 9 leave", "invite, offer, hangup, record ended 20", "Call ended"],
    ["start accept connected disconnected 10 failed 2", "invite, offer, hangup, record ended 12", "The connection was lost."],
    ["start accept connected disconnected connected disconnected 12", "invite, offer, hangup, record ended 12", /was lost/],
    ["start accept failed failed", "invite, offer, hangup, record missed 0", /could not be connected/],
    ["start accept 45", "invite, offer, hangup, record missed 0", /could not be connected/],
    ["invite 45", "", null],
    ["invite cancel", "", "Missed call"],
    ["invite leave", "decline, record declined 0", null],
    ["invite answer connected 5 leave", "accept, hangup", "Call ended"],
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

test("a cancellation never overtakes its invitation", async () => {
    const { world, adapter, play } = side();
    const send = adapter.signal;
    adapter.signal = (id, kind) =>
        new Promise((sent) => setTimeout(sent, kind === "invite" ? 3000 : 0)).then(() => send(id, kind));
    await play("start leave 4");
    expect(world.told.filter((line) => !line.startsWith("record"))).toEqual(["invite", "cancel"]);
});

test("a microphone that opens after the call has ended is closed again", async () => {
    const { world, adapter, play } = side();
    const open = adapter.microphone;
    adapter.microphone = () => new Promise((opened) => setTimeout(opened, 1000)).then(open);
    await play("invite answer cancel 2 start leave 2");
    expect(world).toMatchObject({ told: [], microphones: 0, active: null });
});

test("who cannot take the call says so, and the caller is not left waiting", async () => {
    const { world, adapter, controller, play } = side();
    adapter.ice = () => Promise.reject("offline");
    await play("invite answer");
    expect(controller.state.problem).toBe("Pexlo could not be reached. Check the connection.");
    adapter.microphone = () => Promise.reject({ name: "NotFoundError" });
    await play("invite answer");
    expect(controller.state.problem).toBe("No microphone was found. Plug one in and try again.");
    expect(world.told).toEqual(["hangup", "decline", "record declined 0"]);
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
    expect(JSON.parse(callee.world.payloads[1]!).sdp).toBe(OPUS.replace("=10", "=10;stereo=1;sprop-stereo=1"));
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
    expect(world.told).toEqual(["accept", "hangup", "invite", "cancel", "record missed 0"]);
});
