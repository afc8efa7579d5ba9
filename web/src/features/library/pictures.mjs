export const pictures = [
    { name: "library" },
    { name: "library-empty", address: "?demo=empty" },
    { name: "library-loading", address: "?demo=loading" },
    { name: "library-offline", address: "?demo=offline" },
    { name: "library-failed", address: "?demo=failed" },
    { name: "library-huge", address: "?demo=huge" },
    { name: "library-filter", show: (page) => page.getByRole("button", { name: "Sort and filter" }).click() },
    {
        name: "library-elsewhere",
        show: async (page) => {
            await page.getByRole("heading", { name: "Not installed" }).scrollIntoViewIfNeeded();
            await page.mouse.move(600, 400);
            await page.mouse.wheel(0, 450);
        },
    },
    { name: "library-wishlist", show: (page) => page.getByRole("button", { name: /^Wishlist/ }).click() },
    {
        name: "library-menu",
        sizes: [[1600, 1000]],
        show: (page) =>
            page
                .getByRole("button", { name: /^Moonless Market/ })
                .last()
                .click({ button: "right" }),
    },
];
