import { expect, it } from "vitest";
import { barriers, squeezed, useBrowser } from "../../../tests/page";

const open = useBrowser();
type Page = Awaited<ReturnType<typeof open>>;

const chat = (address: string) => open(`?window=chat&${address}`, [400, 600]);
const fromEnd = (page: Page) => page.getByRole("log").evaluate((log) => log.scrollHeight - log.scrollTop - log.clientHeight);

function comes(page: Page, seq: number, body: string, username = "mika0") {
    const message = { id: `new-${seq}`, seq, with: username, kind: "TEXT", body, at: new Date().toISOString(), files: [] };
    return page.evaluate((message) => Reflect.get(globalThis, "pexloEmit")("messages:new", [message]), message);
}

it("stays at the end, and leaves in peace who reads further up, also while older messages come", async () => {
    const page = await chat("u=Mika0&demo=huge");
    await page.getByText("Message 1", { exact: true }).waitFor();
    await comes(page, 3000, "one\ntwo\nthree\nfour\nfive\nsix");
    await expect.poll(() => fromEnd(page), { timeout: 20_000 }).toBeLessThan(2);

    const top = page.getByText("Message 48", { exact: true });
    const before = await top.evaluate((row) => {
        row.closest("[role=log]")!.scrollTop = 0;
        return row.getBoundingClientRect().top;
    });
    await page.getByText("Message 99", { exact: true }).waitFor();
    await comes(page, 3001, "late");
    await page.getByRole("button", { name: "1 new message" }).waitFor();
    expect(Math.abs((await top.boundingBox())!.y - before)).toBeLessThan(20);
    await page.getByRole("button", { name: "1 new message" }).click();
    await expect.poll(() => fromEnd(page), { timeout: 20_000 }).toBeLessThan(2);
    await page.keyboard.type("seen");
    expect(await page.getByRole("textbox").inputValue()).toBe("seen");
});

it("has room for a name in the smallest window, with the largest text", async () => {
    const page = await chat("u=mika");
    await page.getByText("the fox lied").waitFor();
    expect(await squeezed(page, { width: 320, height: 400, textSize: 160 })).toEqual([]);
});

it("leaves as much room between what different people wrote as was chosen", async () => {
    const page = await chat("u=mika");
    const last = page.getByRole("log").getByRole("listitem").last();
    const rooms = [];
    for (const groupSpacing of ["tight", "normal", "wide"]) {
        await page.evaluate((groupSpacing) => {
            localStorage.setItem("pexlo.prefs", JSON.stringify({ accessibility: { groupSpacing } }));
            dispatchEvent(new StorageEvent("storage", { key: "pexlo.prefs" }));
        }, groupSpacing);
        await page.locator(`:root[data-group-spacing=${groupSpacing}]`).waitFor();
        rooms.push(await last.evaluate((row) => Number.parseFloat(getComputedStyle(row).marginTop)));
    }
    expect(rooms).toEqual([...new Set(rooms)].sort((a, b) => a - b));
});

it("accepts no new keys by the spaces of the next message", async () => {
    const page = await chat("u=theo");
    await page.getByRole("button", { name: "Review" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
    await page.keyboard.type("are you still there");
    expect(await page.getByRole("textbox").inputValue()).toBe("are you still there");
    await page.getByRole("button", { name: "Review" }).waitFor();
});

it("takes what is typed after a press on an emoji into the message", async () => {
    const page = await chat("u=mika");
    const field = page.getByRole("textbox", { name: "Message to" });
    await page.getByRole("button", { name: "Emoji" }).click();
    await page.getByRole("group", { name: "Kinds" }).getByRole("button", { name: "Emoji", exact: true }).click();
    const face = page.getByRole("button", { name: "grinning face", exact: true });
    await face.click();
    await face.click();
    await page.keyboard.type(" well done");
    expect(await field.inputValue()).toBe("😀😀 well done");
    await page.getByRole("dialog", { name: "Emoji" }).waitFor({ state: "hidden" });
});

it("writes on after a press on a link, whose text can be selected too", async () => {
    const page = await chat("u=mika");
    const link = page.getByRole("link").first();
    await link.click();
    await page.keyboard.type("seen it");
    expect(await page.getByRole("textbox", { name: "Message to" }).inputValue()).toBe("seen it");
    const { x, y, width, height } = (await link.boundingBox())!;
    await page.mouse.move(x + 2, y + height / 2);
    await page.mouse.down();
    await page.mouse.move(x + width - 2, y + height / 2, { steps: 5 });
    await page.mouse.up();
    expect(await page.evaluate(() => String(getSelection()))).not.toBe("");
});

it("takes away one file after the other by quick presses at one spot", async () => {
    const page = await chat("u=mika");
    const remove = page.getByRole("button", { name: "Remove notes.txt" });
    for (const count of [1, 2]) {
        await page.getByRole("button", { name: "Attach files" }).click();
        await expect.poll(() => remove.count()).toBe(count);
    }
    await remove.first().dblclick();
    await expect.poll(() => remove.count()).toBe(0);
});

it("underlines links only where that is wanted", async () => {
    const page = await chat("u=mika");
    const link = page.getByRole("link").first();
    const line = () => link.evaluate((link) => getComputedStyle(link).textDecorationLine);
    expect(await line()).toBe("none");
    await page.evaluate(() => {
        localStorage.setItem("pexlo.prefs", JSON.stringify({ accessibility: { underlineLinks: true } }));
        dispatchEvent(new StorageEvent("storage", { key: "pexlo.prefs" }));
    });
    await expect.poll(line).toBe("underline");
});

it("opens a picture from edge to edge, and tells above the composer what was saved", async () => {
    const page = await chat("u=mika");
    await page.getByRole("button", { name: "Show fox.png" }).click();
    const picture = page.getByRole("img", { name: "fox.png" });
    await expect.poll(async () => (await picture.boundingBox())?.width).toBe(400);
    expect(await barriers(page)).toEqual([]);
    await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
    await page.keyboard.type("what a fox");
    expect(await page.getByRole("textbox").inputValue()).toBe("what a fox");

    const told = page.waitForFunction(() => {
        const [notice, composer] = [".notice", ".composer"].map((one) => document.querySelector(one)?.getBoundingClientRect());
        return notice && notice.bottom <= composer!.top;
    });
    await page.getByRole("button", { name: "Save route.txt" }).click();
    await told;
});

it("is written in by keyboard: a reply, an emote's name, an emoji", async () => {
    const page = await chat("u=lin");
    await page.route(/jtvnw|frankerfacez/, (route) => route.fulfill({ path: "public/icon.png" }));
    const field = page.getByRole("textbox", { name: "Message to Lin Qiao" });
    await page.getByRole("log").press("ArrowUp");
    await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
    await page.getByRole("button", { name: "Do not reply" }).waitFor();

    await field.pressSequentially("so :kap");
    expect(await barriers(page)).toEqual([]);
    await field.press("ArrowUp");
    await field.press("Enter");
    await page.getByRole("button", { name: "Emoji", exact: true }).click();
    await page.getByRole("textbox", { name: "Search emoji" }).fill("gg");
    await page.getByRole("button", { name: "handshake" }).click();
    await page.keyboard.press("Escape");
    expect(await field.inputValue()).toBe("so :KappaPride: 🤝");

    await page.keyboard.press("Enter");
    const sent = page.locator(".message.mine:not(.pending)");
    await sent.getByRole("img", { name: ":KappaPride:" }).waitFor();
    expect(await sent.locator(".quote").innerText()).toContain("sent you my moss layout");
    expect(await field.inputValue()).toBe("");
});

it("draws invitations as cards", async () => {
    const page = await chat("u=lin");
    await page.getByRole("log").waitFor();
    await comes(page, 10, "https://pexlo.example/server/moss-club", "lin");
    await comes(page, 11, "or https://pexlo.example/server/gone maybe", "lin");
    await page.getByText("This invitation is not good any more").waitFor();
    await page.getByRole("button", { name: "Join", exact: true }).click();
    await page.getByRole("button", { name: "Go to Server" }).waitFor();
    expect(await page.locator(".bubble").allInnerTexts()).toEqual([
        "sent you my moss layout",
        "or https://pexlo.example/server/gone maybe",
    ]);
});

it("takes new keys only after showing their number", async () => {
    const page = await chat("u=theo");
    await page.getByRole("button", { name: "Review" }).click();
    await page.getByRole("button", { name: "Accept and verify" }).click();
    await page.getByText("You have marked this number as verified.").waitFor();
    expect(await page.getByRole("button", { name: "Review" }).count()).toBe(0);
});
