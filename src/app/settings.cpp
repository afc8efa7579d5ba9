#include "app/settings.h"

#include "core/app_state.h"
#include "platform/autostart.h"
#include "store/store.h"

namespace pexlo {

void load_settings(Core& core)
{
    // Settings that do not read leave the present ones in place.
    if (auto kept = core.store->kv_get("settings"))
        if (auto settings = from_json<Settings>(*kept))
            core.app->settings.set(*settings);

    auto keeping = std::make_shared<std::mutex>();
    core.app->settings_changed.listen([&core, keeping](const Settings& before, const Settings& changed) {
        // One after the other, and read here: of two changes at once the later one stays.
        std::scoped_lock alone(*keeping);
        auto now = core.app->settings.copy();
        (void)core.store->kv_set("settings", to_json(now));
        if (changed.launchAtStartup != before.launchAtStartup)
            (void)core.system.autostart->set(now.launchAtStartup);
    });
}

}
