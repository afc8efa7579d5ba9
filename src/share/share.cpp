#include "share/share.h"

#include "share/browser_acceleration.h"

namespace pexlo {

void make_share(Core& core)
{
    core.share = std::make_shared<Share>(core);
    auto& watcher = core.share->watcher;
    watcher.restart_browser = [&core](const BrowserMarker& marker) {
        return restore_by_restart(core, marker).has_value();
    };
    watcher.restore_closed_browser = [&core](const BrowserMarker& marker) {
        return restore_if_closed(core, marker);
    };
}

void begin_share(Core& core)
{
    core.run([&core] { core.share->watcher.run(); });
}

}
