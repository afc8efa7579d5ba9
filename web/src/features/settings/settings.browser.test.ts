import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { barriers, openBeside, squeezed, useBrowser } from "../../../tests/page";

const open = useBrowser();

async function openPage(page: Page, name: string) {
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name: "Settings" }).click();
    await page.getByRole("navigation", { name: "Settings" }).getByRole("button", { name, exact: true }).click();
    await page.getByRole("heading", { name, level: 1 }).waitFor();
}

it("shuts nobody out of any page, and finds room for larger text", async () => {
    const page = await open();
    await openPage(page, "My account");
    const pages = await page.getByRole("navigation", { name: "Settings" }).getByRole("button").allTextContents();
    expect(pages.length).toBeGreaterThan(15);
    for (const name of pages.map((text) => text.trim())) {
        await openPage(page, name);
        await page.waitForFunction(() => !document.querySelector(".settings .skeleton"));
        expect([name, await barriers(page)]).toEqual([name, []]);
    }
    for (const name of pages.map((text) => text.trim())) {
        await openPage(page, name);
        expect([name, await squeezed(page)]).toEqual([name, []]);
    }
}, 240_000);

it("goes on asking whoever presses twice", async () => {
    const page = await open();
    await openPage(page, "Devices");
    await page.getByRole("button", { name: "Unlink this PC" }).dblclick();
    await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click({ timeout: 5000 });
});

it("keeps a question open while the window is moved, until a press beside it", async () => {
    const page = await open();
    await openPage(page, "Devices");
    await page.getByRole("button", { name: "Unlink this PC" }).click();
    await page.mouse.move(300, 10);
    await page.mouse.down();
    await page.mouse.move(40, 500);
    await page.mouse.up();
    expect(await page.getByRole("dialog").count()).toBe(1);
    await page.mouse.click(40, 500);
    await page.getByRole("dialog").waitFor({ state: "detached" });
});

it("takes a key by pressing it, and keeps it", async () => {
    const page = await open();
    await openPage(page, "Key bindings");
    const field = page.getByRole("button", { name: /^Go to friends:/ });
    await field.press("Enter");
    await page.keyboard.press("a"); // would be lost to typing
    await page.keyboard.press("Control+Shift+F5");
    expect(await field.textContent()).toBe("Go to friends: Ctrl+Shift+F5");

    await page.keyboard.press("Control+Shift+F5");
    await page.getByRole("heading", { name: "Friends", level: 1 }).waitFor();
    await page.reload();
    await openPage(page, "Key bindings");
    expect(await field.textContent()).toBe("Go to friends: Ctrl+Shift+F5");
});

it("switches the camera off when the settings are left", async () => {
    const page = await open();
    await page.evaluate(() => {
        const camera = document.createElement("canvas").captureStream();
        Object.assign(globalThis, { camera });
        navigator.mediaDevices.getUserMedia = async () => camera;
    });
    await openPage(page, "Camera");
    await page.getByRole("button", { name: "See myself" }).click();
    await page.getByRole("button", { name: "Switch off" }).waitFor();
    await page.getByRole("navigation", { name: "Places" }).getByRole("button", { name: "Library" }).click();
    await page.waitForFunction(() => !(globalThis as unknown as { camera: MediaStream }).camera.active);
});

it("resets the rows that the program keeps, too", async () => {
    const page = await open();
    await openPage(page, "Privacy");
    const phone = page.getByRole("switch", { name: "Let my phone control this PC" });
    await phone.setChecked(true);
    await page.getByRole("button", { name: "Back to the defaults" }).click();
    expect(await phone.isChecked()).toBe(false);

    // A row that the reset forgets would stay on the first time and off the second.
    for (const name of ["Privacy", "Notifications"]) {
        await openPage(page, name);
        await page.waitForFunction(() => document.querySelector(".settings [role=switch]"));
        const switches = await page.getByRole("switch").all();
        const after = async (on: boolean) => {
            for (const one of switches) await one.setChecked(on);
            await page.getByRole("button", { name: "Back to the defaults" }).click();
            return Promise.all(switches.map((one) => one.isChecked()));
        };
        expect([name, await after(true)]).toEqual([name, await after(false)]);
    }
});

it("leads from every label to its page", async () => {
    const page = await open();
    await openPage(page, "My account");
    const list = page.getByRole("navigation", { name: "Settings" });
    const lost: string[] = [];
    for (const name of (await list.getByRole("button").allTextContents()).map((text) => text.trim())) {
        await openPage(page, name);
        await page.waitForFunction(() => !document.querySelector(".settings .skeleton"));
        // In one go: each word with the browser costs a busy PC a second.
        const missing = await list.evaluate(async (list, name) => {
            const labels = [...document.querySelectorAll(".setting .words b")].map((label) => label.textContent!);
            const field = list.querySelector("input")!;
            const finds = async (text: string) => {
                field.value = text;
                field.dispatchEvent(new Event("input"));
                await new Promise((drawn) => setTimeout(drawn));
                return [...list.querySelectorAll("button")].some((button) => button.textContent!.trim() === name);
            };
            const missing: string[] = [];
            for (const label of labels) if (!(await finds(label))) missing.push(`${name}: ${label}`);
            await finds("");
            return missing;
        }, name);
        lost.push(...missing);
    }
    expect(lost).toEqual([]);
});

it("finds a setting by its name, and shows what it does at once", async () => {
    const page = await open();
    await openPage(page, "My account");
    await page.getByRole("searchbox", { name: "Find a setting" }).fill("text size");
    await page.keyboard.press("Enter");
    const size = page.getByRole("slider", { name: "Text size" });
    const before = await page.evaluate(() => getComputedStyle(document.documentElement).fontSize);
    await size.press("End");
    expect(await size.getAttribute("aria-valuetext")).toBe("160 %");
    expect(await page.evaluate(() => getComputedStyle(document.documentElement).fontSize)).not.toBe(before);
    await page.getByRole("button", { name: "Back to the defaults" }).click();
    expect(await page.evaluate(() => getComputedStyle(document.documentElement).fontSize)).toBe(before);
});

it("shows the focus on a theme after a press too, where it always shows", async () => {
    const page = await open();
    await openPage(page, "Accessibility");
    await page.getByRole("switch", { name: "Always show the focus" }).click();
    await openPage(page, "Appearance");
    await page.getByText("Midnight").first().click();
    expect(await page.locator("input:focus + .window").evaluate((theme) => getComputedStyle(theme).outlineStyle)).toBe("solid");
});

it("keeps a sound of the user's own, and says what is wrong with one", async () => {
    const page = await open();
    await openPage(page, "Sounds");
    const choose = async (name: string, buffer: Buffer) => {
        const chooser = page.waitForEvent("filechooser");
        await page.getByRole("button", { name: "Choose a file: Somebody names you" }).click();
        await (await chooser).setFiles({ name, mimeType: "audio/wav", buffer });
    };
    await choose("words.wav", Buffer.from("not a sound"));
    await page.getByText("That file is not a sound this can play.").waitFor();
    await choose("huge.wav", Buffer.alloc(1_500_000));
    await page.getByText("That file is 1.5 MB; a sound can be up to 1 MB.").waitFor();
    await choose("long.wav", tone(9.4));
    await page.getByText("That sound is 9 seconds; it can be up to 8.").waitFor();
    await choose("whole.wav", tone(8.01)); // as a sound of 8 seconds comes out of many files
    await page.getByText("whole.wav").waitFor();
    await choose("bell.wav", tone(0.2));
    await page.getByText("bell.wav").waitFor();

    // A call's window plays it too, and knows the file that had the same name before.
    const beside = await openBeside(page);
    await openPage(beside, "Sounds");
    const length = () =>
        beside.evaluate(
            () =>
                new Promise<number>((resolve) => {
                    AudioBufferSourceNode.prototype.start = function () {
                        resolve(this.buffer!.duration);
                    };
                    document.querySelector<HTMLElement>('[aria-label="Play: Somebody names you"]')!.click();
                }),
        );
    expect(await length()).toBeCloseTo(0.2);
    await choose("bell.wav", tone(0.5));
    await expect.poll(length).toBeCloseTo(0.5);
    await beside.close();

    await page.reload();
    await openPage(page, "Sounds");
    await page.getByText("bell.wav").waitFor();
    await page.getByRole("button", { name: "Use Pexlo’s own sound again: Somebody names you" }).click();
    await page.getByText("bell.wav").waitFor({ state: "detached" });
});

/** A WAV file with a hum of this length. */
function tone(seconds: number) {
    const samples = Math.round(8000 * seconds);
    const file = Buffer.alloc(44 + samples, 128);
    file.write("RIFF", 0);
    file.writeUInt32LE(36 + samples, 4);
    file.write("WAVEfmt ", 8);
    file.writeUInt32LE(16, 16);
    file.writeUInt16LE(1, 20); // plain samples
    file.writeUInt16LE(1, 22); // one channel
    file.writeUInt32LE(8000, 24);
    file.writeUInt32LE(8000, 28);
    file.writeUInt16LE(1, 32);
    file.writeUInt16LE(8, 34);
    file.write("data", 36);
    file.writeUInt32LE(samples, 40);
    for (let i = 0; i < samples; i++) file[44 + i] = 128 + Math.round(60 * Math.sin(i / 3));
    return file;
}

it.each([
    ["restore", "Unlink Robin’s phone", "bring the keys to this PC first"],
    ["", "Unlink Robin’s phone", "with a new code"],
    ["offer", "Unlink ROBIN-PC", "If it is this PC, nobody can ever read your messages again"],
    ["offer", "Unlink this PC", "nobody can ever read the messages again"],
    ["", "Unlink this PC", "you need another device that has their keys"],
])("says what is lost for good (keys: %j) by %s", async (state, button, words) => {
    const page = await open(`?keys=${state}`);
    await openPage(page, "Devices");
    await page.getByRole("button", { name: button }).click();
    await page.getByRole("dialog").getByText(words).waitFor();
});
