const steps =
    (...targets) =>
    async (page) => {
        for (const target of [".link-menu", ...targets]) await page.click(target);
    };
const TV = ".buttons > :nth-child(1)";

export const pictures = [
    { name: "cast", show: steps() },
    { name: "cast-chooser", show: steps(TV) },
    { name: "cast-live", show: steps(TV, "[role=menu] >> text=Bedroom") },
    { name: "cast-phone", show: steps(".buttons > :nth-child(2)") },
    { name: "cast-settings", show: steps(".cog") },
    { name: "cast-off", show: steps(".cog", ".link-settings [role=switch]", ".popover [aria-label=Back]") },
    { name: "cast-empty", address: "?demo=empty", show: steps() },
    { name: "cast-long", address: "?demo=huge", show: steps() },
];
