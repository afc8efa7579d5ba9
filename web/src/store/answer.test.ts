import { effectScope } from "vue";
import { expect, test } from "vitest";
import { useAnswer } from "./answer";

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
