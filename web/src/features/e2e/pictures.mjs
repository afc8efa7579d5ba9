const press = (text) => (page) => page.click(`text=${text}`);

async function wrongKey(page) {
    await page.click("text=No phone?");
    await page.keyboard.type("AAAA-BBBB\n");
    await page.waitForSelector("text=does not open");
}

export const pictures = [
    { name: "keys-restore", address: "?keys=restore" },
    { name: "keys-restore-scan", address: "?keys=restore", show: press("Scan a code instead") },
    { name: "keys-restore-wrong-key", address: "?keys=restore", show: wrongKey },
    { name: "keys-replaced", address: "?keys=replaced" },
    { name: "keys-offer", address: "?keys=offer" },
    { name: "keys-add-a-phone", address: "?keys=offer", show: press("Add a phone") },
    { name: "keys-asked", address: "?keys=asked" },
];
