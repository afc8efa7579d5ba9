async function addOns(page) {
    await page.keyboard.press("Control+.");
    await page
        .getByRole("button", { name: /Add-ons/ })
        .last()
        .click();
    await page.getByRole("heading", { name: "Add-ons", level: 1 }).waitFor();
}

async function adding(page) {
    await addOns(page);
    await page.getByRole("button", { name: "Add Servers" }).click();
    await page.getByRole("button", { name: "Add Clips" }).click();
}

async function removing(page) {
    await addOns(page);
    await page.getByRole("button", { name: "Add Notes" }).click();
    await page.getByRole("button", { name: "More: Notes" }).click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
}

export const pictures = [
    { name: "addons", show: addOns },
    { name: "addons-adding", show: adding },
    { name: "addons-removing", show: removing },
    { name: "addons-offline", address: "?demo=offline", show: addOns },
    { name: "addons-loading", address: "?demo=loading", show: addOns },
];
