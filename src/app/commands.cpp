#include "app/commands.h"

#include "core/app_state.h"

namespace pexlo {

namespace {

AppStateRecord app_state(Core& core)
{
    AppState& app = *core.app;
    return {core.version,      false,           app.profile.copy(), app.settings.copy(), app.playing.copy(),
            app.sync.copy(), app.update.copy(), app.epic.copy()};
}

Settings settings_set(Core& core, SettingsChange change)
{
    auto changed = core.app->settings.with([&](Settings& settings) {
        auto apply = [](std::optional<bool> wanted, bool& setting) { setting = wanted.value_or(setting); };
        apply(change.launchAtStartup, settings.launchAtStartup);
        apply(change.closeToTray, settings.closeToTray);
        apply(change.friendToasts, settings.friendToasts);
        apply(change.messageToasts, settings.messageToasts);
        apply(change.ratePrompts, settings.ratePrompts);
        apply(change.sharePresence, settings.sharePresence);
        apply(change.detectOtherGames, settings.detectOtherGames);
        apply(change.onboarded, settings.onboarded);
        apply(change.phoneRemote, settings.phoneRemote);
        apply(change.discordPresence, settings.discordPresence);
        apply(change.vaultFill, settings.vaultFill);
        return settings;
    });
    core.emit_changed("app:changed");
    return changed;
}

Result<> window_control(const WindowPtr& window, std::string action)
{
    if (action == "close")
        window->close();
    else if (action == "minimize")
        window->minimize();
    else if (action == "maximize")
        window->set_maximized(!window->maximized());
    else if (action == "fullscreen")
        window->set_full_screen(!window->full_screen());
    else
        return rejected(400);
    return {};
}

}

void add_app_commands(Commands& commands)
{
    commands.sync("app_state", {}, app_state);
    commands.sync("settings_set", {"settings"}, settings_set);
    commands.async("window_control", {"action"}, window_control);
}

}
