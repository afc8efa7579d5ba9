const found = (page) => page.waitForSelector(".about dl");
const goOn = (page) => page.click("text=Continue");

async function toModules(page) {
    await goOn(page);
    await page.waitForSelector("text=Add what you will use");
}

async function toReady(page) {
    await toModules(page);
    await goOn(page);
    await page.waitForSelector("text=Almost there");
}

async function starting(page) {
    await toReady(page);
    await page.click("text=Start Pexlo");
}

export const pictures = [
    { name: "onboarding-looking", address: "?demo=new" },
    { name: "onboarding-games", address: "?demo=new", show: found },
    { name: "onboarding-games-unlinked", address: "?demo=new&accounts=none", show: found },
    { name: "onboarding-modules", address: "?demo=new", show: toModules },
    { name: "onboarding-ready", address: "?demo=new", show: toReady },
    { name: "onboarding-starting", address: "?demo=new", show: starting },
];
