#include "share/watcher.h"

#include <algorithm>

#include "platform/processes.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::string_view accel_key = "browser_accel";
constexpr std::string_view page_process = "qtwebengineprocess";

// Between two looks at browsers that may have been closed meanwhile.
constexpr int passes_between_restores = 20;

}

std::vector<BrowserMarker> load_browser_accel(Core& core)
{
    auto markers = from_json<std::vector<BrowserMarker>>(core.store->kv_get(accel_key).value_or(""));
    return markers ? *std::move(markers) : std::vector<BrowserMarker>();
}

void save_browser_accel(Core& core, const std::vector<BrowserMarker>& markers)
{
    (void)core.store->kv_set(accel_key, markers.empty() ? "" : to_json(markers));
}

void set_process_tree_priority(Processes& processes, bool above_normal)
{
    auto pages = processes.list();
    std::erase_if(pages, [](const ProcessEntry& process) { return process.name != page_process; });
    // Grows by the page processes below each of its own.
    std::vector<ProcessId> tree = {processes.own()};
    for (std::size_t i = 0; i < tree.size(); ++i) {
        processes.set_priority(tree[i], above_normal);
        for (const auto& page : pages)
            if (processes.parent(page.pid) == tree[i] && std::ranges::find(tree, page.pid) == tree.end())
                tree.push_back(page.pid);
    }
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
    for (;;) {
        // Nothing to do wakes nobody.
        auto wait = pass() ? Milliseconds(Seconds(1)) : Milliseconds(Hours(24));
        if (core_.clock->wait(wait, news_) == Clock::Woke::Stopping)
            return;
    }
}

bool ShareWatcher::pass()
{
    bool sharing = sharing_;
    bool just_ended = std::exchange(was_sharing_, sharing) && !sharing;
    // Pages start processes of their own while a share runs.
    if (sharing || just_ended)
        set_process_tree_priority(*core_.system.processes, sharing);
    if (sharing)
        return true;

    std::scoped_lock lock(changing_browsers);
    auto markers = load_browser_accel(core_);
    bool now = restore_now_.exchange(false);
    if (markers.empty())
        return false;
    if (now)
        restore_browsers(markers, restart_browser);
    else if (++quiet_passes_ >= passes_between_restores)
        restore_browsers(markers, restore_closed_browser);
    return true;
}

void ShareWatcher::restore_browsers(const std::vector<BrowserMarker>& markers, const Restore& restore)
{
    std::vector<BrowserMarker> left;
    std::ranges::remove_copy_if(markers, std::back_inserter(left), restore);
    save_browser_accel(core_, left);
    quiet_passes_ = 0;
}

}
