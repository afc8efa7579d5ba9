import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { effectScope } from "vue";
import type { ShareSource } from "@/bridge";
import { fakeNative } from "../../../tests/native";
import type { ShareStart } from "./backend";
import type { ShareChoice } from "./choices";
import { loadSlot } from "./loadSlot";

let native: ReturnType<typeof fakeNative>;
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const asked = (name: string) => native.calls.filter(([command]) => command === name).map(([, args]) => args);
const source = (id: string, browser: string | null = null) =>
    ({ id, kind: id.startsWith("m") ? "screen" : "window", title: `Title of ${id}`, browser }) as ShareSource;

beforeEach(() => {
    vi.resetModules();
    vi.useFakeTimers();
    native = fakeNative({});
});
afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
});

describe("the picker", () => {
    const sources = [source("m:1"), source("w:1", "chrome"), source("w:2", "edge"), source("w:3", "chrome")];

    async function open(stored: Record<string, string>) {
        for (const [key, value] of Object.entries(stored)) localStorage.setItem(`pexlo.share.${key}`, value);
        vi.stubGlobal("document", { visibilityState: "visible" });
        native.answers.share_sources = () => sources;
        const { usePicker } = await import("./usePicker");
        const chosen: ShareChoice[] = [];
        const picker = effectScope().run(() =>
            usePicker(
                () => false,
                (choice) => chosen.push(choice),
            ),
        )!;
        await settle();
        return { picker, chosen };
    }

    test("shares in what was stored, as far as that is possible, and forgets a source that has gone", async () => {
        const { picker, chosen } = await open({ fps: "45", lines: "1440", sound: "0" });
        picker.select(sources[1]!);
        await picker.share();
        expect(chosen).toEqual([{ source: sources[1], quality: "fhd30", sound: false }]);
        expect(asked("share_browser")).toEqual([]);
        native.answers.share_sources = () => [sources[0]];
        await settle(5000);
        expect([picker.selected.value, picker.tab.value]).toEqual([null, "window"]);
    });

    test("restarts every browser for a screen, and shares nothing when one fails", async () => {
        const { picker, chosen } = await open({ turnOffAcceleration: "1" });
        const lines: unknown[] = [];
        let closes = false;
        native.answers.share_browser = ({ browser }) => {
            lines.push(picker.restarting.value);
            if (browser === "edge" && !closes) throw "said:Edge did not close.";
            return { id: "w:9", title: "Back", restarted: true };
        };
        picker.select(sources[0]!);
        expect(picker.browserNames.value).toBe("Chrome and Edge");
        await picker.share();
        expect([picker.asking.value, asked("share_browser")]).toEqual([true, []]); // they would lose what is not saved
        await picker.share();
        expect(lines[1]).toBe("Restarting Edge… its tabs come back in a moment. (2 of 2)");
        await settle();
        expect([chosen, picker.problem.value, picker.selected.value]).toEqual([[], "Edge did not close.", null]);

        closes = true;
        const back = source("w:9", "edge");
        picker.select(sources[2]!);
        await picker.share();
        native.answers.share_sources = () => [...sources, back];
        await picker.share();
        expect(asked("share_browser").at(-1)).toEqual({ browser: "edge", title: "Title of w:2" });
        // Another window of that title may have come: it is seen first, and then shared without a further restart.
        expect([chosen, picker.isBack.value, picker.selected.value]).toEqual([[], true, back]);
        await picker.share();
        expect(chosen[0]!.source).toEqual(back);
    });

    test("a screen with a browser that came back is seen first, and then shared", async () => {
        const { picker, chosen } = await open({ turnOffAcceleration: "1" });
        native.answers.share_browser = () => ({ id: "w:9", title: "Back", restarted: true });
        picker.select(sources[0]!);
        await picker.share();
        await picker.share();
        expect([chosen, picker.isBack.value, picker.tab.value]).toEqual([[], true, "screen"]);
        await picker.share();
        expect(chosen[0]!.source).toEqual(sources[0]);
    });

    test("whoever opens another picker while a browser restarts chooses once it is back", async () => {
        const { picker } = await open({ turnOffAcceleration: "1" });
        let comeBack!: (browser: object) => void;
        native.answers.share_browser = () => new Promise((resolve) => (comeBack = resolve));
        picker.select(sources[1]!);
        await picker.share();
        const sharing = picker.share();
        const { picker: another } = await open({});
        expect([another.sources.value, another.restarting.value]).toEqual([null, expect.stringContaining("Restarting Chrome")]);
        comeBack({ id: "w:9", title: "Back", restarted: true });
        await sharing;
        await settle(1000);
        expect([another.sources.value, another.restarting.value]).toEqual([sources, null]);
    });
});

describe("opening a share", () => {
    let written: { format: string; timestamp: number }[];
    let toTransform: object[];
    let slots: ArrayBuffer[];
    const writer = { desiredSize: 1, write: async (frame: any) => written.push(frame), async close() {} };

    function standIn(classes: Record<string, unknown>) {
        for (const [name, value] of Object.entries(classes)) vi.stubGlobal(name, value);
    }

    beforeEach(() => {
        [written, toTransform, slots] = [[], [], []];
        standIn({
            MediaStreamTrackGenerator: class extends EventTarget {
                writable = { getWriter: () => writer };
                stop() {}
            },
            VideoFrame: class {
                constructor(from: object, facts: object) {
                    Object.assign(this, from, facts);
                }
                clone = () => this;
                close() {}
            },
            MediaStream: class {
                constructor(public tracks: EventTarget[]) {}
            },
            XMLHttpRequest: class {
                response?: ArrayBuffer;
                onloadend?: () => void;
                open = (_: string, address: string) => (this.response = slots[Number(address.at(-1))]);
                send = () => this.onloadend!();
            },
            Worker: class {
                onmessage?: (event: object) => void;
                postMessage(message: any) {
                    if (message.address) void loadSlot(message).then((data) => this.onmessage!({ data }));
                    else toTransform.push(message);
                }
                terminate() {}
            },
        });
    });

    async function open(answer: () => Promise<boolean> = async () => false) {
        const { openShare } = await import("./openShare");
        let start!: ShareStart;
        const backend = {
            start(given: ShareStart) {
                (start = given).onPicture(JSON.stringify({ kind: "pexlo-share", header: 64, address: "ipc://localhost/" }));
                return answer();
            },
            stop: vi.fn(async () => {}),
            onEnded: () => () => {},
        };
        const opening = openShare({ source: source("w:1"), quality: "fhd30", sound: false }, backend);
        const failure = opening.then(
            () => null,
            (error) => error.message,
        );
        await settle();
        async function show(sequence: number, format = 0, inSlot = [sequence, sequence]) {
            slots[1] = Uint32Array.from({ length: 20 }, (_, i) => [...inSlot, 2, 2, format, 2, 1, 4][i] ?? 0).buffer;
            start.onPicture(new Uint32Array([0x31465350, 1, sequence]).buffer);
            await settle();
        }
        return { opening, failure, backend, show, start };
    }

    test.each([
        ["said:That window is gone.", "That window is gone."],
        ["rejected:404", "Could not start sharing."],
        [null, "The system did not show a picture of that. If it is minimized, bring it back first."],
    ])("%s ends it with a sentence", async (refusal, sentence) => {
        const { failure, backend } = await open(async () => (refusal ? Promise.reject(refusal) : false));
        await settle(5000);
        expect(await failure).toBe(sentence);
        expect(backend.stop).toHaveBeenCalledOnce();
    });

    test("a torn or an older picture is dropped, a later one is taken, and a still picture is written again", async () => {
        const { show, failure, start } = await open();
        expect(start).toMatchObject({ raw: true, encoded: false });
        await show(1, 0, [5, 1]);
        expect(written).toEqual([]);
        await show(2, 0, [6, 6]);
        await show(3);
        await show(6);
        expect(written).toHaveLength(1);
        await settle(2100);
        expect(await failure).toBeNull();
        expect(written.map(({ format }) => format)).toEqual(["NV12", "NV12", "NV12"]);
        expect(written[2]!.timestamp).toBeGreaterThan(written[1]!.timestamp);
    });

    test("beside a busy game a share may begin, and its first picture be drawn, slowly", async () => {
        const { show, failure } = await open(() => new Promise((answer) => setTimeout(answer, 6000, false)));
        await settle(6000);
        await settle(4000);
        await show(1, 0, [5, 1]);
        await settle(6000);
        await show(2);
        expect(await failure).toBeNull();
    });

    test("the last picture before a standstill is not lost to a full track", async () => {
        const { show } = await open();
        await show(1);
        writer.desiredSize = 0;
        await show(2, 1);
        writer.desiredSize = 1;
        await settle(1100);
        expect(written.map(({ format }) => format)).toEqual(["NV12", "BGRX"]);
    });

    test("a share that was replaced ends, and does not stop the new one", async () => {
        const old = await open();
        await old.show(1);
        const share = await old.opening;
        const ended = vi.fn();
        (share.stream as any).tracks[0].addEventListener("ended", ended);
        await open();
        share.stop();
        expect([ended.mock.calls.length, old.backend.stop.mock.calls.length]).toEqual([1, 0]);
    });

    test("the card's pictures start anew after a gap, follow the line, and end with a codec that is not theirs", async () => {
        standIn({ RTCRtpScriptTransform: class {} });
        const { show, opening, start } = await open();
        expect(start.encoded).toBe(true);
        await show(1, 2);
        await show(3, 2);
        expect(toTransform).toEqual([{ encoded: true }, { picture: new ArrayBuffer(2), key: true }, { gap: true }]);
        expect(asked("share_encoder")).toContainEqual({ key: true });

        const codec = { mimeType: "video/H264", sdpFmtpLine: "profile-level-id=640c1f" };
        const stats = new Map<string, object>([
            ["a", { type: "transport", selectedCandidatePairId: "b" }],
            ["b", { availableOutgoingBitrate: 4e6 }],
        ]);
        const sender: any = {
            track: {},
            getParameters: () => ({ codecs: [codec], encodings: [{}] }),
            getStats: async () => stats,
        };
        (await opening).carry(sender);
        await settle(1000);
        expect([sender.pexloEncodedOnce, asked("share_encoder").at(-1)]).toEqual([true, { kbps: 3000, high: true }]);
        await settle(3000); // it has sent nothing, so its line limits nobody
        expect(asked("share_encoder").at(-1)).toEqual({ kbps: 5000, high: true });

        codec.mimeType = "video/VP8";
        await settle(1000);
        await show(4, 2);
        expect([sender.pexloEncodedOnce, asked("share_encoder").at(-1), toTransform.at(-1)]).toEqual([
            false,
            { encoded: false },
            { encoded: false },
        ]);
    });
});
