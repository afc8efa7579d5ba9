const steps =
    (...targets) =>
    async (page) => {
        for (const target of [".link-menu", ...targets]) await page.click(target);
    };
const TV = ".buttons > :nth-child(1)";
const inState = (changes) => async (page) => {
    await steps(".source-tile")(page);
    await page.waitForSelector(".source-tile[aria-pressed=true]");
    await page.evaluate((changes) => pexloLinkState(changes), changes);
};

export const pictures = [
    { name: "cast", show: steps() },
    { name: "cast-chooser", show: steps(TV) },
    { name: "cast-live", show: steps(TV, "[role=menu] >> text=Bedroom") },
    { name: "cast-phone", show: steps(".buttons > :nth-child(2)") },
    { name: "cast-settings", show: steps(".cog") },
    { name: "cast-off", show: steps(".cog", ".link-settings [role=switch]", ".popover [aria-label=Back]") },
    { name: "cast-error", show: inState({ error: "Another program uses port 47770, which Pexlo Link needs.", running: false }) },
    { name: "cast-download", show: inState({ encoderInstalled: false, encoder: null }) },
    {
        name: "cast-downloading",
        show: (page) => inState({ encoderInstalled: false, encoder: null })(page).then(() => page.click(".download button")),
    },
    { name: "cast-opening", show: inState({ running: false }) },
    {
        name: "cast-asking",
        show: (page) =>
            steps(TV, "[role=menu] >> text=Living room")(page).then(() => page.waitForSelector("text=Asking Living room")),
    },
    { name: "cast-connecting", show: inState({ viewer: { id: "1", name: "Bedroom", platform: "TV" } }) },
    { name: "cast-offline", address: "?demo=offline", show: steps() },
    { name: "cast-empty", address: "?demo=empty", show: steps() },
    { name: "cast-long", address: "?demo=huge", show: steps() },
];
