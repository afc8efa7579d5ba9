#include "app/settings.h"

#include "core/app_state.h"
#include "platform/autostart.h"
#include "store/store.h"

namespace pexlo {

void load_settings(Core& core)
{
    auto settings = core.store->record<Settings>("settings");
    // What was chosen in the desktop's own settings holds. The very first start chooses for itself.
    if (core.store->kv_get("settings"))
        settings.launchAtStartup = core.system.autostart->is_on();
    core.app->settings.set(settings);

    auto keeping = std::make_shared<std::mutex>();
    core.app->settings_changed.listen([&core, keeping](const Settings& before, const Settings& changed) {
        // One after the other, and read here: of two changes at once the later one stays.
        std::scoped_lock alone(*keeping);
        auto now = core.app->settings.copy();
        (void)core.store->keep("settings", now);
        if (changed.launchAtStartup != before.launchAtStartup)
            (void)core.system.autostart->set(now.launchAtStartup);
    });
}

}
