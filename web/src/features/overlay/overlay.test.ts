import { expect, test, vi } from "vitest";
import type { ChatMessage, OverlaySettings } from "@/bridge";
import { fakeNative } from "../../../tests/native";
import { placeOf, voiceBox } from "./boxes";

const native = fakeNative({ friends_activity: () => Promise.reject("offline") });
const { lastLine, sessionLine, usePanel } = await import("./panel");
const { effectScope } = await import("vue");

test("the conversation follows what is unread when the panel opens, and never changes before the person’s eyes", async () => {
    vi.useFakeTimers();
    let written = false;
    async function selectedAfter(event: string, ...unread: string[]) {
        const items = ["ann", "bob", "cyd"].map((username) => ({
            with: { username },
            unread: Number(unread.includes(username)),
        }));
        native.answers.message_inbox = () => ({ items });
        native.emit(event, []);
        await vi.advanceTimersByTimeAsync(400);
        return panel.selected;
    }
    native.answers.message_inbox = () => ({ items: [] });
    const panel = effectScope().run(() => usePanel(() => written))!;

    expect(await selectedAfter("messages:new", "")).toBe("ann");
    expect(await selectedAfter("messages:new", "cyd")).toBe("ann");
    expect(await selectedAfter("overlay:open", "cyd")).toBe("cyd");
    written = true;
    expect(await selectedAfter("overlay:open", "bob")).toBe("cyd");
    written = false; // it was sent
    expect(await selectedAfter("messages:new", "bob")).toBe("cyd");
    expect(await selectedAfter("overlay:open", "bob", "cyd"), "who has written, too, and is read first").toBe("cyd");
    expect(await selectedAfter("overlay:open", "bob")).toBe("bob");

    let answer = (_: unknown) => {};
    native.answers.message_inbox = () => new Promise((resolve) => (answer = resolve));
    native.emit("overlay:open");
    panel.selected = "ann";
    answer({ items: [{ with: { username: "bob" }, unread: 1 }] });
    await vi.advanceTimersByTimeAsync(400);
    expect(panel.selected, "who was chosen while the service was slow").toBe("ann");

    native.emit("overlay:open");
    panel.opening = false; // something was pressed
    expect(await selectedAfter("messages:new", "bob")).toBe("ann");
    vi.useRealTimers();
});

test.each([
    [59.9, 30, "59 min this session · 1.5 h in total"],
    [61, 0, "1 h 1 min this session · 1 h in total"],
    [-5, 0, "Just started"],
])("a game that began %d minutes ago", (minutes, before, line) => {
    expect(sessionLine(new Date(0).toISOString(), before, minutes * 60_000)).toBe(line);
});

test.each<[object, string]>([
    [{ body: " gg ", mine: true }, "You: gg"],
    [{ kind: "CALL", body: "missed", mine: true }, "Missed call"],
    [{ files: [{ name: "a.zip" }] }, "A file"],
    [{ locked: "keys", mine: true }, "You: Sealed message"],
    [{ mine: true }, ""],
])("the last message %j", (message, line) => {
    expect(lastLine({ kind: "TEXT", body: "", files: [], ...message } as unknown as ChatMessage)).toBe(line);
});

test("a box that is dragged beyond the edge stays on the screen", () => {
    const screen = { w: 1920, h: 1080 };
    const settings = { names: false, size: "large" } as OverlaySettings;
    const voiceAt = placeOf({ ...voiceBox(settings, 2, screen), x: 5000, y: -20 }, screen);
    expect(voiceBox({ ...settings, voiceAt }, 2, screen)).toEqual({ x: 1843, y: 0, w: 77, h: 120 });
});
