const sizes = [[380, 264]];

export const pictures = [
    { name: "autofill", address: "?window=vault-fill", sizes },
    { name: "autofill-web", address: "?window=vault-fill&web=1", sizes },
    { name: "autofill-locked", address: "?window=vault-fill&locked=1", sizes },
    {
        name: "autofill-wrong",
        address: "?window=vault-fill&locked=1",
        sizes,
        show: async (page) => {
            await page.getByLabel("Master password").fill("wrong");
            await page.keyboard.press("Enter");
        },
    },
];
