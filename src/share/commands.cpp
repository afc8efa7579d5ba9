#include "core/commands.h"

#include <fmt/format.h>

#include "base/text.h"
#include "core/call_number.h"
#include "modules/modules.h"
#include "share/browser_acceleration.h"
#include "share/share.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_title = 300;

// The main window shares in the voice channels of servers.
Result<> require_sharing(Core& core, const WindowPtr& window)
{
    return window->label() == "main" ? core.modules->require("community") : Result<>();
}

Result<std::vector<ShareSource>> share_sources(Core& core, const WindowPtr& window)
{
    TRY(require_sharing(core, window));
    return collect_share_sources(core);
}

Result<ShareStarted> share_start(Core& core, const WindowPtr& window, std::string id, std::string quality,
                                 std::shared_ptr<Channel> frames, bool with_sound,
                                 std::shared_ptr<Channel> sound, std::optional<bool> raw,
                                 std::optional<bool> leave_voice_out,
                                 std::optional<bool> /* encoded: no graphics card encodes for us */)
{
    TRY(require_sharing(core, window));
    return core.share->start(window, call_number,
                             {std::move(id), options_of_quality(quality), std::move(frames),
                              with_sound ? std::move(sound) : nullptr, raw.value_or(false),
                              leave_voice_out.value_or(false)});
}

Result<> share_stop(Core& core, const WindowPtr& window)
{
    // First: a share must end even when its add-on was removed meanwhile.
    core.share->stop(window->label(), call_number);
    return require_sharing(core, window);
}

Result<> share_encoder(Core& core, const WindowPtr& window, std::optional<bool> encoded,
                       std::optional<std::uint32_t> kbps, std::optional<bool> high, std::optional<bool> key,
                       std::optional<bool> follow, std::optional<bool> leave_voice_out)
{
    TRY(require_sharing(core, window));
    core.share->wish(window->label(), {encoded, high, key, follow, leave_voice_out, kbps});
    return {};
}

// Whether the browser was changed just now.
Result<bool> prepare_browser(Core& core, const Browser& browser)
{
    auto& watcher = core.share->watcher;
    std::scoped_lock lock(watcher.changing_browsers);
    auto marker = TRY(turn_off_acceleration(core, browser));
    if (!marker)
        return false;
    auto markers = load_browser_accel(core);
    std::erase_if(markers, [&](const auto& old) { return old.browser == browser.id; });
    markers.push_back(*marker);
    save_browser_accel(core, markers);
    watcher.browser_changed();
    return true;
}

std::vector<ShareSource> windows_of(Core& core, const Browser& browser)
{
    auto windows = enumerate_share_targets(core);
    std::erase_if(windows, [&](const auto& source) { return source.browser != browser.id; });
    return windows;
}

// Pages count in their titles: "(3) Chat" may be "(4) Chat" a moment later.
std::string without_numbers(std::string_view title)
{
    auto letters = keep_alphanumeric(first_chars(title, longest_title));
    std::erase_if(letters, [](char c) { return c >= '0' && c <= '9'; });
    return letters;
}

std::vector<ShareSource> with_title(std::vector<ShareSource> windows, std::string_view title)
{
    std::erase_if(windows, [name = without_numbers(title)](const auto& window) {
        return without_numbers(window.title) != name;
    });
    return windows;
}

// The one with that title. After a restart all windows are new ones, which open one by one and are named
// later. Another one may show what was not to be shared, so then it counts only if no other can be meant.
// That holds for a single one, too: in place of a private window the browser brings back what was closed
// before. Without a title any will do, once all are there to be seen.
std::optional<ShareSource> await_window(Core& core, const Browser& browser, std::string_view title,
                                        const std::vector<ShareSource>& before, bool restarted)
{
    auto limit = core.clock->uptime() + Seconds(restarted ? 40 : 2);
    for (int more_looks = 4;;) {
        auto windows = windows_of(core, browser);
        auto named = with_title(windows, title);
        auto found = [&] { return named.empty() ? windows.front() : named.front(); };
        if (!restarted && !windows.empty())
            return found();
        bool over = windows.empty() ? core.clock->uptime() >= limit : more_looks-- == 0;
        bool all_are_back = windows.size() >= before.size();
        bool is_certain =
            title.empty() ? !windows.empty() : named.size() == 1 && with_title(before, title).size() < 2;
        if (is_certain && (all_are_back || over))
            return found();
        if (over || !core.clock->wait(Milliseconds(1200)))
            return std::nullopt;
    }
}

Result<BrowserShare> share_browser(Core& core, const WindowPtr& window, std::string id, std::string title)
{
    TRY(require_sharing(core, window));
    const auto* browser = find_browser(core, id);
    if (!browser)
        return rejected(400);
    auto before = windows_of(core, *browser);
    bool restarted = TRY(prepare_browser(core, *browser));
    if (auto found = await_window(core, *browser, title, before, restarted))
        return BrowserShare{found->id, found->title, restarted};
    return said(fmt::format("The window of {} did not come back. Choose it again.", browser->name));
}

}

void add_share_commands(Commands& commands)
{
    commands.add("share_browser", share_browser);
    commands.add("share_encoder", share_encoder);
    commands.add("share_sources", share_sources);
    commands.add("share_start", share_start);
    commands.add("share_stop", share_stop);
}

}
