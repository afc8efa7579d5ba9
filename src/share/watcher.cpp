#include "share/watcher.h"

#include <algorithm>

#include "base/thread_name.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::string_view accel_key = "browser_accel";

// Between two looks at browsers that may have been closed meanwhile.
constexpr auto between_restores = Seconds(20);

}

std::vector<BrowserMarker> load_browser_accel(Core& core)
{
    return core.store->record<std::vector<BrowserMarker>>(accel_key);
}

void save_browser_accel(Core& core, const std::vector<BrowserMarker>& markers)
{
    // No markers were always an empty text.
    (void)(markers.empty() ? core.store->kv_set(accel_key, "") : core.store->keep(accel_key, markers));
}

void ShareWatcher::share_began()
{
    sharing_ = true;
    core_.clock->ring(news_);
}

void ShareWatcher::share_ended()
{
    restore_now_ = true;
    sharing_ = false;
    core_.clock->ring(news_);
}

void ShareWatcher::run()
{
    name_thread("pexlo-browsers");
    // At the start too: some close their browser only with the PC.
    for (auto woke = Clock::Woke::Time; woke != Clock::Woke::Stopping;) {
        // Nothing to do wakes nobody.
        auto wait =
            pass(woke == Clock::Woke::Time) ? Milliseconds(between_restores) : Milliseconds(Hours(24));
        woke = core_.clock->wait(wait, news_);
    }
}

bool ShareWatcher::pass(bool is_due)
{
    if (sharing_)
        return false;
    std::scoped_lock lock(changing_browsers);
    auto markers = load_browser_accel(core_);
    bool now = restore_now_.exchange(false);
    if (markers.empty())
        return false;
    if (now || is_due)
        restore_browsers(markers);
    return true;
}

void ShareWatcher::restore_browsers(const std::vector<BrowserMarker>& markers)
{
    std::vector<BrowserMarker> left;
    std::ranges::remove_copy_if(markers, std::back_inserter(left), restore_closed_browser);
    save_browser_accel(core_, left);
}

}
