const openAll = (page) => page.keyboard.press("Control+.");

const openFolderMenu = (page) =>
    page
        .getByRole("navigation", { name: "Places" })
        .getByRole("button", { name: /Friends/ })
        .click({ button: "right" });

export const pictures = [
    { name: "frame-all-places", show: openAll },
    {
        name: "frame-folder",
        show: async (page) => {
            await openFolderMenu(page);
            await page.getByRole("menuitem", { name: "Library" }).click();
            await page.getByRole("button", { name: "Save" }).click();
            await page.getByRole("button", { name: "Folder" }).click();
        },
    },
    {
        name: "frame-folder-menu",
        sizes: [[900, 600]],
        show: openFolderMenu,
    },
];
