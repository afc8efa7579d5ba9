import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { effectScope, type Ref } from "vue";
import { fakeNative } from "../../tests/native";

const native = fakeNative({});
const heard = new Set<(event: object) => void>();
vi.stubGlobal("addEventListener", (_: string, hear: () => void) => heard.add(hear));
vi.stubGlobal("removeEventListener", (_: string, hear: () => void) => heard.delete(hear));
const { forgetDrafts, useDraft } = await import("./drafts");

const KEY = "pexlo.draft.chat.kora";
const settle = () => new Promise((resolve) => setTimeout(resolve));
let scope = effectScope();

function open() {
    return scope.run(() => useDraft("chat.kora"))! as Ref<string>;
}

beforeEach(() => {
    scope = effectScope();
    native.answers.e2e_seal_kept = ({ text }: { text: string }) => btoa(text);
    native.answers.e2e_open_kept = ({ sealed }: { sealed: string }) => atob(sealed);
});
afterEach(() => {
    scope.stop();
    expect(heard.size).toBe(0);
    forgetDrafts();
});

it("waits sealed for whoever comes back, who may type before it is read", async () => {
    const field = open();
    await settle();
    field.value = "my PIN is ";
    await settle();
    expect(localStorage.getItem(KEY)).toBe(btoa("my PIN is "));
    const again = open();
    again.value = "2";
    await settle();
    expect([again.value, localStorage.getItem(KEY)]).toEqual(["my PIN is 2", btoa("my PIN is 2")]);
});

it("goes on in another window where this one stopped", async () => {
    const [field, other] = [open(), open()];
    await settle();
    field.value = "half";
    await settle();
    for (const hear of heard) hear({ key: KEY });
    await settle();
    expect(other.value).toBe("half");
});

it("is kept as far as it is sealed, however quickly it is typed on", async () => {
    const field = open();
    const seals = new Map<string, () => void>();
    native.answers.e2e_seal_kept = ({ text }: { text: string }) =>
        new Promise((resolve) => seals.set(text, () => resolve(btoa(text))));
    field.value = "h"; // before it is known that nothing waits
    await settle();
    field.value = "ha";
    field.value = "hal";
    for (const [sealed, kept] of [
        ["h", "h"],
        ["hal", "hal"],
        ["ha", "hal"],
    ] as const) {
        seals.get(sealed)!();
        await settle();
        expect(localStorage.getItem(KEY)).toBe(btoa(kept));
    }
});

it.each<[string, (field: Ref<string>) => void]>([
    ["was sent", (field) => (field.value = "")],
    ["belongs to an account that has left", forgetDrafts],
])("does not come back when it %s while it was being sealed", async (_what, end) => {
    const field = open();
    await settle();
    let seal = (_: string) => {};
    native.answers.e2e_seal_kept = () => new Promise((resolve) => (seal = resolve));
    field.value = "half";
    end(field);
    seal("late");
    await settle();
    expect(localStorage.getItem(KEY)).toBeNull();
});

it("is kept nowhere without the account's keys", async () => {
    native.answers.e2e_seal_kept = () => Promise.reject("said:No keys.");
    const field = open();
    await settle();
    field.value = "half";
    await settle();
    expect([field.value, localStorage.getItem(KEY)]).toEqual(["half", null]);
});

it("outlasts what is typed before the keyring has given the keys", async () => {
    localStorage.setItem(KEY, btoa("my PIN is "));
    const { e2e_open_kept: opens, e2e_seal_kept: seals } = native.answers;
    native.answers.e2e_open_kept = native.answers.e2e_seal_kept = () => Promise.reject("said:No keys.");
    const field = open();
    await settle();
    field.value = "2";
    await settle();
    Object.assign(native.answers, { e2e_open_kept: opens, e2e_seal_kept: seals });
    native.emit("e2e:changed");
    await settle();
    expect([field.value, localStorage.getItem(KEY)]).toEqual(["my PIN is 2", btoa("my PIN is 2")]);
});
