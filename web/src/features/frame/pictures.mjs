const openAll = (page) => page.keyboard.press("Control+.");

export const pictures = [
    { name: "frame-all-places", show: openAll },
    {
        name: "frame-folder",
        show: async (page) => {
            const menu = page.getByRole("button", { name: "Notes", exact: true });
            await menu.click({ button: "right" });
            await page.getByRole("menuitem", { name: "Library" }).click();
            await page.getByRole("button", { name: "Save" }).click();
            await page.getByRole("button", { name: "Folder" }).click();
        },
    },
    {
        name: "frame-folder-menu",
        sizes: [[900, 600]],
        show: (page) => page.getByRole("button", { name: "Notes", exact: true }).click({ button: "right" }),
    },
];
