async function tenMinutesLater(page) {
    await page.clock.install();
    await page.reload();
    await page.waitForSelector("text=Type it at");
    await page.clock.fastForward("10:01");
}

export const pictures = [
    { name: "pairing", address: "?demo=unpaired" },
    { name: "pairing-expired", address: "?demo=unpaired", show: tenMinutesLater },
    { name: "pairing-opening", address: "?demo=unpaired&code=slow" },
    { name: "pairing-failed", address: "?demo=unpaired&code=none" },
    { name: "pairing-plain", address: "?demo=unpaired&code=plain" },
];
