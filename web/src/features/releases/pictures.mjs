async function updated(page) {
    await page.evaluate(() => localStorage.setItem("pexlo.whatsnew.seen", "0.35.0"));
    await page.reload();
    await page.getByText("Updated").waitFor();
}

async function updating(page) {
    await page.getByRole("button", { name: /^Update to/ }).click();
}

export const pictures = [
    { name: "releases-updated", show: updated },
    { name: "releases-updating", address: "?update=ready", show: updating },
];
