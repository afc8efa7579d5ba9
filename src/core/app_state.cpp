#include "core/app_state.h"

namespace pexlo {

namespace {

void apply(const SettingsChange& change, Settings& settings)
{
    auto set = [](std::optional<bool> wanted, bool& setting) { setting = wanted.value_or(setting); };
    set(change.launchAtStartup, settings.launchAtStartup);
    set(change.closeToTray, settings.closeToTray);
    set(change.friendToasts, settings.friendToasts);
    set(change.messageToasts, settings.messageToasts);
    set(change.ratePrompts, settings.ratePrompts);
    set(change.sharePresence, settings.sharePresence);
    set(change.detectOtherGames, settings.detectOtherGames);
    set(change.onboarded, settings.onboarded);
    set(change.phoneRemote, settings.phoneRemote);
    set(change.discordPresence, settings.discordPresence);
    set(change.vaultFill, settings.vaultFill);
}

}

Settings AppState::change_settings(const SettingsChange& change)
{
    auto [before, now] = settings.with([&](Settings& settings) {
        auto before = settings;
        apply(change, settings);
        return std::pair(before, settings);
    });
    settings_changed.emit(before, now);
    return now;
}

}
