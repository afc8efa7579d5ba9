// As an add-on opens it.
const open = (then) => async (page) => {
    await page.waitForFunction(() => globalThis.__pexlo);
    await page.evaluate(() => void __pexlo.screen.share({ qhd: false }));
    await page.waitForSelector(".share-picker");
    await then?.(page);
};

async function chooseScreen(page) {
    await page.getByRole("tab", { name: "Screens" }).click();
    await page.getByRole("button", { name: "Screen 1" }).click();
    await page.getByRole("button", { name: "Sharing settings" }).click();
}

export const pictures = [
    { name: "share-picker", show: open((page) => page.getByRole("button", { name: "Patch notes" }).click()) },
    { name: "share-picker-screens", show: open(chooseScreen) },
    ...["empty", "loading", "failed", "huge"].map((state) => ({
        name: `share-picker-${state}`,
        address: `?demo=${state}`,
        show: open(),
    })),
];
