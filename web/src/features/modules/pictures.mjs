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
    await page.getByRole("button", { name: "Add Clips" }).click();
    await page.getByRole("button", { name: "Add Notes" }).click();
}

async function removing(page) {
    await modules(page);
    await page.getByRole("button", { name: "Add Notes" }).click();
    await page.getByRole("button", { name: "More: Notes" }).click();
    await page.getByRole("menuitem", { name: "Remove" }).click();
}

async function serversSetup(page) {
    await modules(page);
    await page.getByRole("button", { name: "Add Servers" }).click();
    await page.getByRole("dialog").waitFor();
}

async function notes(page) {
    await modules(page);
    await page.getByRole("button", { name: "Add Notes" }).click();
    await page.getByRole("button", { name: "Open", exact: true }).click();
    await page.getByRole("button", { name: "New note" }).click();
}

export const pictures = [
    { name: "modules-servers-setup", show: serversSetup },
    { name: "modules-notes", show: notes },
    { name: "modules", show: modules },
    { name: "modules-adding", show: adding },
    { name: "modules-removing", show: removing },
    { name: "modules-offline", address: "?demo=offline", show: modules },
    { name: "modules-loading", address: "?demo=loading", show: modules },
];
