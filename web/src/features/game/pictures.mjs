const open = (title) => async (page) => {
    await page.getByRole("textbox", { name: "Find in the library" }).fill(title);
    await page.getByRole("list").getByRole("button", { name: title }).first().click();
};
const lower = async (page) => {
    await open("Thornwake")(page);
    await page.getByRole("heading", { name: "Game DNA" }).scrollIntoViewIfNeeded();
};

export const pictures = [
    { name: "game", show: open("Thornwake") },
    { name: "game-below", show: lower },
    {
        name: "game-playing",
        show: async (page) => {
            await open("Saltglass Harbor")(page);
            await page.getByRole("button", { name: "Play now" }).click();
            await page.getByText("Playing now").waitFor();
        },
    },
    {
        name: "game-stop",
        show: async (page) => {
            await open("Saltglass Harbor")(page);
            await page.getByRole("button", { name: "Play now" }).click();
            await page.getByRole("button", { name: "Stop" }).click();
        },
    },
    {
        name: "game-screenshot",
        show: async (page) => {
            await open("Thornwake")(page);
            await page.getByRole("button", { name: "Screenshot 1" }).click();
        },
    },
    { name: "game-long", address: "?demo=huge", show: open("Vanta Circuit of") },
    { name: "game-offline", address: "?demo=offline", show: open("Thornwake") },
    { name: "game-wanted", show: open("Marrow Deep") },
    {
        name: "game-alert",
        show: async (page) => {
            await open("Marrow Deep")(page);
            await page.getByRole("button", { name: "Price alert" }).click();
        },
    },
];
