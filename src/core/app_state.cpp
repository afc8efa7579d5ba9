/*
 * Changes the settings under their lock and emits settings_changed only after it, so that
 * listeners can read them again.
 */
#include "core/app_state.h"

namespace pexlo {

Settings AppState::change_settings(const std::function<void(Settings&)>& change)
{
    auto [before, now] = settings.with([&](Settings& settings) {
        auto before = settings;
        change(settings);
        return std::pair(before, settings);
    });
    settings_changed.emit(before, now);
    return now;
}

}
