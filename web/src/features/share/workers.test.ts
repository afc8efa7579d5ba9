// The three programs that run beside the page, each with stand-ins for what its thread offers.

import { readFileSync } from "node:fs";
import { runInNewContext } from "node:vm";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function load(file: string, offered: object) {
    const posted: any[] = [];
    const scope: any = {
        postMessage: (message: unknown) => posted.push(message),
        setInterval,
        clearInterval,
        performance,
        ...offered,
    };
    runInNewContext(readFileSync(new URL(`../../../public/${file}`, import.meta.url), "utf8"), scope);
    return { scope, posted, send: (data: object) => scope.onmessage({ data }) };
}

test("the drawing worker draws the newest picture, skips a broken one, and repeats a still one", async () => {
    const drawn: string[] = [];
    const { posted, send } = load("share-draw.worker.js", {
        Blob: Array,
        createImageBitmap: async ([[name]]: string[][]) =>
            name === "broken" ? Promise.reject() : { name, width: 4, height: 2, close() {} },
    });
    send({ type: "init", canvas: { getContext: () => ({ drawImage: ({ name }: any) => drawn.push(name) }) } });
    for (const bytes of ["broken", "second", "third"]) send({ type: "frame", bytes });
    await vi.advanceTimersByTimeAsync(2100);
    expect(drawn).toEqual(["third", "third", "third"]);
    expect(posted).toEqual([{ type: "first", width: 4, height: 2 }]);
});

test("the sound waits for a tenth of a second, and never falls far behind", () => {
    let player: any;
    load("share-audio.worklet.js", {
        sampleRate: 1000,
        AudioWorkletProcessor: class {
            port = {};
        },
        registerProcessor: (_: string, Player: any) => (player = new Player()),
    });
    const add = (frames: number) => {
        const pcm = Int16Array.from({ length: frames * 2 }, (_, i) => (i % 2 ? -1 : i / 2 + 1)).buffer;
        player.port.onmessage({ data: { pcm } });
    };
    const play = (frames: number) => {
        const output = [new Float32Array(frames), new Float32Array(frames)];
        player.process([], [output]);
        return output.map((channel) => [...channel].map((sample) => sample * 32768));
    };

    add(99);
    expect(play(2)[0]).toEqual([0, 0]);
    add(1);
    expect(play(2)).toEqual([
        [1, 2],
        [-1, -1],
    ]);
    add(1500);
    const [left] = play(202);
    expect([left![0], ...left!.slice(199)]).toEqual([1301, 1500, 0, 0]);
});

describe("the transform", () => {
    function connect() {
        const worker = load("share-encoded.worker.js", { TransformStream: Array });
        let transform: any;
        const readable = { pipeThrough: ([given]: any) => (({ transform } = given), { pipeTo: () => new Promise(() => {}) }) };
        worker.scope.onrtctransform({ transformer: { readable } });
        worker.send({ encoded: true });
        return {
            send: worker.send,
            // Capitals are keyframes.
            offer: (names: string) => [...names].forEach((picture) => worker.send({ picture, key: picture < "a" })),
            pass(frames: number) {
                let sent = "";
                while (frames--) transform({ data: "-", type: "delta" }, { enqueue: ({ data }: any) => (sent += data) });
                return sent;
            },
            keysAsked: () => worker.posted.filter(({ key }) => key).length,
        };
    }

    test("starts at a keyframe, and asks for one until it comes", () => {
        const { offer, pass, keysAsked, send } = connect();
        offer("ab");
        expect([pass(2), keysAsked()]).toEqual(["", 1]);
        vi.advanceTimersByTime(501);
        expect([pass(2), keysAsked()]).toEqual(["", 2]);
        offer("cDe");
        expect(pass(3)).toBe("De");
        send({ encoded: false });
        expect(pass(2)).toBe("--");
    });

    test.each<[string, (connection: ReturnType<typeof connect>) => unknown]>([
        ["falling behind", ({ offer }) => offer("bcde")],
        ["a lost picture", ({ send }) => send({ gap: true })],
        ["a viewer's pause", ({ offer }) => (vi.advanceTimersByTime(6000), offer("b"))],
    ])("starts anew after %s", (_, trouble) => {
        const connection = connect();
        const { offer, pass, keysAsked } = connection;
        offer("A");
        expect(pass(1)).toBe("A");
        trouble(connection);
        offer("f");
        expect([pass(2), keysAsked()]).toEqual(["", 2]);
        offer("Gh");
        expect(pass(2)).toBe("Gh");
    });
});
