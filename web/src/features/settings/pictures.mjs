const settings = (name, next) => async (page) => {
    await page.click("nav >> text=Settings");
    await page.locator(".settings nav").getByRole("button", { name, exact: true }).click();
    await page.waitForTimeout(150);
    await next?.(page);
};
const press = (name) => (page) => page.getByRole("button", { name, exact: true }).click();
const lower = (page) => page.locator(".settings .content").evaluate((content) => content.scrollTo(0, 5000));

export const pictures = [
    { name: "settings-account", show: settings("My account") },
    { name: "settings-account-offline", address: "?demo=offline", show: settings("My account") },
    { name: "settings-account-loading", address: "?demo=loading", show: settings("My account") },
    { name: "settings-account-picture", show: settings("My account", press("Change the picture")) },
    {
        name: "settings-account-password",
        show: settings("My account", (page) => page.getByRole("button", { name: "Change", exact: true }).last().click()),
    },
    { name: "settings-devices", show: settings("Devices") },
    { name: "settings-devices-empty", address: "?demo=empty", show: settings("Devices") },
    { name: "settings-devices-unlink", show: settings("Devices", press("Unlink this PC")) },
    { name: "settings-libraries", show: settings("Linked accounts") },
    { name: "settings-privacy", show: settings("Privacy") },
    { name: "settings-encryption", show: settings("Encryption", press("Show the key")) },
    { name: "settings-encryption-pending", address: "?demo=empty", show: settings("Encryption") },
    { name: "settings-membership", show: settings("Membership") },
    { name: "settings-gifts", show: settings("Gifts") },
    { name: "settings-appearance", show: settings("Appearance") },
    { name: "settings-appearance-ember", show: settings("Appearance", (page) => page.click("text='Ember'")) },
    { name: "settings-appearance-familiar", show: settings("Appearance", (page) => page.click("text=Familiar")) },
    { name: "settings-appearance-own", show: settings("Appearance", (page) => page.click("text=Your own")) },
    { name: "settings-accessibility", show: settings("Accessibility") },
    { name: "settings-language", show: settings("Language and time") },
    { name: "settings-notifications", show: settings("Notifications", lower) },
    { name: "settings-sounds", show: settings("Sounds") },
    { name: "settings-keys", show: settings("Key bindings") },
    { name: "settings-program", show: settings("Start and updates") },
    { name: "settings-whats-new", show: settings("Start and updates", press("Show")) },
    { name: "settings-activity", show: settings("Games and activity") },
    { name: "settings-activity-add", show: settings("Games and activity", press("Add a game")) },
    { name: "settings-overlay", show: settings("Overlay") },
    { name: "settings-voice", show: settings("Voice") },
    { name: "settings-camera", show: settings("Camera") },
    { name: "settings-screen", show: settings("Screen share") },
    { name: "settings-developer", show: settings("Developer") },
];
