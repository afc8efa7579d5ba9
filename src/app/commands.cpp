#include "app/commands.h"

#include "core/app_state.h"

namespace pexlo {

namespace {

AppStateRecord app_state(Core& core)
{
    AppState& app = *core.app;
    return {core.version,      false,           app.profile.copy(), app.settings.copy(), app.playing.copy(),
            app.sync.copy(), app.update.copy(), {}};
}

Settings settings_set(Core& core, SettingsChange change)
{
    return core.app->change_settings(change);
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
