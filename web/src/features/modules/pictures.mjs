async function modules(page) {
    await page.keyboard.press("Control+.");
    await page
        .getByRole("button", { name: /Add-ons/ })
        .last()
        .click();
    await page.getByRole("heading", { name: "Add-ons", level: 1 }).waitFor();
}

async function adding(page) {
    await modules(page);
    await page.getByRole("button", { name: "Add Servers" }).click();
    await page.getByRole("button", { name: "Add Clips" }).click();
}

async function removing(page) {
    await modules(page);
    await page.getByRole("button", { name: "Add Notes" }).click();
    await page.getByRole("button", { name: "More: Notes" }).click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
}

export const pictures = [
    { name: "modules", show: modules },
    { name: "modules-adding", show: adding },
    { name: "modules-removing", show: removing },
    { name: "modules-offline", address: "?demo=offline", show: modules },
    { name: "modules-loading", address: "?demo=loading", show: modules },
];
