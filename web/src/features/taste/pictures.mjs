async function dna(page) {
    await page.getByRole("button", { name: /^You: / }).click();
    await page.getByRole("menuitem", { name: "Your DNA" }).click();
    await page.getByRole("heading", { name: "Your DNA" }).waitFor();
}

async function lower(page) {
    await dna(page);
    await page.getByRole("heading", { name: "Rate these next" }).scrollIntoViewIfNeeded();
}

export const pictures = [
    { name: "taste", show: dna },
    { name: "taste-lower", show: lower },
    { name: "taste-building", address: "?taste=building", show: dna },
    { name: "taste-objected", address: "?taste=objected", show: dna },
    { name: "taste-long", address: "?demo=huge", show: dna },
    { name: "taste-offline", address: "?demo=offline", show: dna },
    { name: "taste-loading", address: "?demo=loading", show: dna },
];
