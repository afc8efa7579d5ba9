const premium = (page) => page.click("text=Premium");

export const pictures = [
    { name: "premium", show: premium },
    { name: "premium-free", address: "?demo=empty", show: premium },
    { name: "premium-offline", address: "?demo=offline", show: premium },
    { name: "premium-loading", address: "?demo=loading", show: premium },
];
