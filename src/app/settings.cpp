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

    core.app->settings_changed.listen([&core](const Settings& before, const Settings& now) {
        (void)core.store->kv_set("settings", to_json(now));
        if (now.launchAtStartup != before.launchAtStartup)
            (void)core.system.autostart->set(now.launchAtStartup);
    });
}

}
