import { effectScope } from "vue";
import { expect, test } from "vitest";
import { fakeNative } from "../../tests/native";

const native = fakeNative({});
const { useAnswer } = await import("./answer");

test("a late answer does not take the place of a newer one", async () => {
    const waiting: ((answer: string) => void)[] = [];
    const { answer, read } = effectScope().run(() => useAnswer(() => new Promise<string>((resolve) => waiting.push(resolve))))!;
    const second = read();
    waiting[1]!("new");
    await second;
    waiting[0]!("old");
    await new Promise(setImmediate);
    expect(answer.value).toBe("new");
});

test.each(["before", "after"])("a failure that comes %s a newer answer does not stand beside it", async (when) => {
    const waiting: { resolve: (answer: string) => void; reject: (failure: string) => void }[] = [];
    const ask = () => new Promise<string>((resolve, reject) => waiting.push({ resolve, reject }));
    const { answer, problem, read } = effectScope().run(() => useAnswer(ask))!;
    void read();
    const [first, second] = waiting;
    const events = [() => first!.reject("offline"), () => second!.resolve("new")];
    for (const happens of when === "before" ? events : events.reverse()) {
        happens();
        await new Promise(setImmediate);
    }
    expect([answer.value, problem.value]).toEqual(["new", null]);
});

test.each([
    ["offline", "there"],
    ["rejected:404", null],
])("a page that failed with %s is %s once the service answers", async (failure, later) => {
    let fails = true;
    const ask = async () => (fails ? Promise.reject(failure) : "there");
    const { answer } = effectScope().run(() => useAnswer<string>(ask))!;
    await new Promise(setImmediate);
    fails = false;
    native.emit("friends:changed");
    await new Promise(setImmediate);
    expect(answer.value).toBe(later);
});
