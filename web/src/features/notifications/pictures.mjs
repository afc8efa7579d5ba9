const bell = (page) => page.click(".bell");

async function activity(page) {
    await bell(page);
    await page.click("text=Activity >> nth=-1");
}

export const pictures = [
    { name: "notifications", show: bell },
    { name: "notifications-activity", show: activity },
    { name: "notifications-empty", address: "?demo=empty", show: bell },
    { name: "notifications-offline", address: "?demo=offline", show: bell },
    { name: "notifications-loading", address: "?demo=loading", show: bell },
    { name: "notifications-long", address: "?demo=huge", show: bell },
];
