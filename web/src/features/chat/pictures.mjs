const sizes = [[400, 600]];
const chat = (name, address, show, more) => ({ name: `chat${name}`, address: `?window=chat&${address}`, sizes, show, ...more });
const press = (name) => (page) => page.getByRole("button", { name, exact: true }).click();

export const pictures = [
    chat("", "u=mika", undefined, { sizes: [...sizes, [700, 1800]] }),
    ...["empty", "loading", "offline"].map((state) => chat(`-${state}`, `u=mika&demo=${state}`)),
    chat("-huge", "u=mika0&demo=huge", undefined, { sizes: [[320, 400]] }),
    chat("-request", "u=nightowl_77"),
    chat("-new-keys", "u=theo", press("Review")),
    chat("-emoji", "u=mika", press("Emoji")),
    chat("-game", "u=mika", async (page) => {
        await press("Send a game")(page);
        await page.getByRole("textbox", { name: "Search games" }).fill("or");
    }),
    chat("-writing", "u=mika", async (page) => {
        await page.getByText("the fox lied").hover();
        await press("Reply")(page);
        await press("Attach files")(page);
        await page.getByRole("textbox").fill("I told you so, and I shall tell you again");
    }),
];
