// Once nothing is shared, every browser that was changed to be captured gets its own setting back as soon as
// it is closed.
#pragma once

#include <atomic>
#include <functional>
#include <vector>

#include "core/core.h"
#include "records/share.h"

namespace pexlo {

// Which browsers still wait for their own setting.
std::vector<BrowserMarker> load_browser_accel(Core& core);
void save_browser_accel(Core& core, const std::vector<BrowserMarker>& markers);

class ShareWatcher {
public:
    explicit ShareWatcher(Core& core) : core_(core) {}

    // Leaves one that runs alone. True when it needs no more attention.
    std::function<bool(const BrowserMarker&)> restore_closed_browser = [](const BrowserMarker&) {
        return false;
    };

    void share_began();
    void share_ended();
    // A browser was changed although nothing is shared yet.
    void browser_changed() { core_.clock->ring(news_); }

    // Held while a browser is changed or restored and the list of them is brought up to date.
    std::mutex changing_browsers;

    void run(); // until the program stops

private:
    bool pass(bool is_due); // whether there is anything left to look after
    void restore_browsers(const std::vector<BrowserMarker>& markers);

    Core& core_;
    Bell news_;
    std::atomic<bool> sharing_ = false, restore_now_ = false;
};

}
