// What is installed on the sample PC. The titles are those of the local service's catalogue.

export const steam = [
    { id: 410110, name: "Tidewright", minutes: 2210, daysAgo: 1 },
    { id: 410230, name: "Emberwake Hollow", minutes: 6480, daysAgo: 3 },
    { id: 410340, name: "Vesper Switchyard", minutes: 95, daysAgo: 40 },
    { id: 410450, name: "Thornwick Rally", minutes: 1310, daysAgo: 9 },
    { id: 410560, name: "Moth & Meridian" },
    { id: 410670, name: "The Cartographer's Debt", minutes: 3870, daysAgo: 200 },
    { id: 410780, name: "Quillhaven", minutes: 11520, daysAgo: 620, library: "D:\\SteamLibrary" },
    { id: 410890, name: "Glimmerhaul", minutes: 540, daysAgo: 2, library: "D:\\SteamLibrary" },
    { id: 411900, name: "Yonderling", library: "D:\\SteamLibrary" },
    // Not games, or not whole yet: these stay out of the library.
    { id: 228980, name: "Steamworks Common Redistributables", folder: "Steamworks Shared" },
    { id: 412010, name: "Grain of Thunder", state: 1026 },
];

// Played with Steam once, and removed since.
export const steamOwned = [
    { id: 413120, name: "Oddbarrow", type: "Game", minutes: 760, daysAgo: 900 },
    { id: 413230, name: "Lumen Drift", type: "game", minutes: 45, daysAgo: 1200 },
    { id: 413340, name: "Lumen Drift Level Editor", type: "Tool", minutes: 12, daysAgo: 1200 },
];

export const epic = [
    { app: "Larkspur", name: "Gullwater Bay" },
    { app: "b52f3c8e11", name: "Brinefall Colossus", exe: "Binaries\\Win64\\Brinefall-Win64-Shipping.exe" },
    { app: "Wickerfall", name: "Wickerfall" },
    { app: "c7710aa94d", name: "Pocket Glacier" },
    { app: "WickerfallMasks", name: "Wickerfall: Harvest Masks", addonOf: "Wickerfall" },
];

export const gog = [
    { id: 1207650011, name: "Saltmarsh Post" },
    { id: 1207650022, name: "Deadreckon Deep" },
    { id: 1207650033, name: "Nightferry" },
    { id: 1207650044, name: "Nightferry Soundtrack", dependsOn: 1207650033 },
];

export const ubisoft = [
    { id: 5110, name: "Rustbound Riders" },
    { id: 5220, name: "Harrow Peak" },
];
export const ea = [{ name: "Juniper Protocol" }, { name: "Inkfathom" }];
export const riot = [
    { product: "lion.live", name: "2XKO", exe: "2XKO-Win64-Shipping.exe" },
    { product: "bacon.live", name: "LoR", exe: "LoR.exe" },
];
export const battlenet = [{ name: "Ashlight Division" }, { name: "Cinder Choir" }];
export const xbox = [
    { id: "QuarterPast.UmbraKartLeague", name: "Umbra Kart League" },
    { id: "ColdKettle.WolframSummit", name: "Wolfram Summit", displayName: "ms-resource:AppName" },
];

// Copied from somewhere: no launcher knows them. The first looks like a game from outside, the second does not.
export const outside = [
    { folder: "C:\\Games\\Zinc Parade", exe: "ZincParade.exe", beside: ["UnityPlayer.dll"] },
    { folder: "C:\\Users\\Mira\\Downloads", exe: "Feral Clockwork.exe", beside: ["holiday.jpg"] },
];
