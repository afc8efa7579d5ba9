const search = (text) => async (page) => {
    await page.getByRole("searchbox", { name: "Search games and places" }).fill(text);
    await page.getByRole("heading", { name: text }).waitFor();
};

export const pictures = [
    { name: "search", show: search("or") },
    { name: "search-nothing", show: search("zzzz") },
    { name: "search-offline", address: "?demo=offline", show: search("sa") },
    { name: "search-huge", address: "?demo=huge", show: search("the") },
];
