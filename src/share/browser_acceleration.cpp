#include "share/browser_acceleration.h"

#include <algorithm>
#include <set>
#include <span>

#include <fmt/format.h>

#include "base/text.h"
#include "platform/desktop.h"
#include "platform/processes.h"

namespace pexlo {

namespace {

constexpr std::string_view setting = "hardware_acceleration_mode";

Result<json> read_settings(const std::optional<std::string>& text)
{
    if (!text || !is_utf8(*text))
        return said("The browser's settings could not be read.");
    auto settings = read_json(*text);
    if (!settings.is_object() || !settings.value(setting, json::object()).is_object())
        return said("The browser's settings file is not in a form Pexlo knows.");
    return settings;
}

Result<> write_acceleration(const Path& file, bool enabled, bool starts_again = false)
{
    auto text = read_file(file);
    auto settings = TRY(read_settings(text));
    settings[setting]["enabled"] = enabled;
    // As the browser notes it for a restart of its own. Else it asks for one of several profiles, and opens
    // nothing.
    if (starts_again && settings.value("was", json::object()).is_object())
        settings["was"]["restarted"] = true;

    auto original = file;
    original += ".pexlo-before"; // as it was before the first change ever: never overwritten
    (void)create_file(original, *text);
    if (!replace_file(file, write_json(settings)))
        return said("The browser's settings could not be written.");
    return {};
}

std::vector<ProcessId> processes_of(Core& core, const Browser& browser)
{
    std::vector<ProcessId> found;
    for (const auto& process : core.system.processes->list())
        if (process.name == browser.program)
            found.push_back(process.pid);
    return found;
}

// Asks the browser to close and waits until it has. Gives the program to start again, if it ran.
Result<std::optional<PcPath>> close_browser(Core& core, const Browser& browser)
{
    constexpr auto pause = Milliseconds(400);
    auto running = processes_of(core, browser);
    std::optional<PcPath> program;
    for (auto process : running)
        if (!program)
            program = core.system.processes->image_path(process);
    if (running.empty())
        return program;

    std::set<ProcessId> asked_to_end; // at a second request a browser ends without keeping anything
    auto ask_to_end = [&](ProcessId process) {
        if (asked_to_end.insert(process).second)
            core.system.processes->ask_to_end(process);
    };
    // As a whole: of windows that close one by one, it would bring back only the last.
    for (auto process : running)
        if (core.system.desktop->windows_of(std::span(&process, 1), false) > 0)
            ask_to_end(process);
    auto asked = core.clock->uptime();
    std::optional<Milliseconds> asked_itself;
    while (core.clock->wait(pause)) {
        running = processes_of(core, browser);
        if (running.empty()) {
            (void)core.clock->wait(Milliseconds(900)); // it still writes its settings
            return program;
        }
        auto passed = core.clock->uptime() - asked;
        // What runs on without a window would keep the settings open. It may have windows that cannot be seen
        // from here, so it is asked first.
        if (passed > Seconds(3) && core.system.desktop->windows_of(running, false) == 0) {
            if (!asked_itself) {
                asked_itself = passed;
                std::ranges::for_each(running, ask_to_end);
            } else if (passed - *asked_itself > Seconds(10)) {
                for (auto process : running)
                    core.system.processes->end(process);
            }
        }
        if (passed > Seconds(25))
            break;
    }
    return said(fmt::format("{} did not close. Close it yourself (it may be asking something) and try again.",
                            browser.name));
}

bool is_file(const Path& path)
{
    std::error_code error;
    return std::filesystem::is_regular_file(path, error);
}

}

const Browser* find_browser(const Core& core, std::string_view id)
{
    auto found = std::ranges::find(core.system.browsers, id, &Browser::id);
    return found == core.system.browsers.end() ? nullptr : &*found;
}

const Browser* find_browser_by_program(const Core& core, std::string_view file_name)
{
    auto found = std::ranges::find(core.system.browsers, to_lower(file_name), &Browser::program);
    return found == core.system.browsers.end() ? nullptr : &*found;
}

Result<std::optional<BrowserMarker>> turn_off_acceleration(Core& core, const Browser& browser)
{
    auto file = std::ranges::find_if(browser.settings, is_file);
    if (file == browser.settings.end())
        return said(
            fmt::format("Pexlo could not find {0}'s settings. Open {0} once and try again.", browser.name));
    auto settings = TRY(read_settings(read_file(*file)));
    if (settings.value(setting, json::object()).value("enabled", json()) == json(false))
        return std::nullopt;
    auto program = TRY(close_browser(core, browser));
    TRY(write_acceleration(*file, false, program.has_value()));
    if (program)
        (void)core.system.processes->start(*program, {"--restore-last-session"});
    return BrowserMarker{browser.id, file->string(), true};
}

bool restore_if_closed(Core& core, const BrowserMarker& marker)
{
    const auto* browser = find_browser(core, marker.browser);
    if (!browser)
        return true;
    if (!processes_of(core, *browser).empty())
        return false;
    return !is_file(marker.state) || write_acceleration(marker.state, marker.was);
}

}
