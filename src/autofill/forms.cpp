/*
 * Tells whether a browser or Steam is in front, and finds the window in which a login could be
 * asked for. Programs are known by the file name of the running process. Steam's window is then
 * judged by its class, title and size, a browser's by the address that its view gives. What cannot
 * be found out counts as no form.
 */
#include "autofill/forms.h"

#include "autofill/sites.h"
#include "base/text.h"
#include "platform/accessibility.h"
#include "platform/desktop.h"
#include "platform/program_name.h"
#include "platform/registry.h"
#include "platform/screens.h"

namespace pexlo {

namespace {

// Names here must be in lower case, as runs_one_of lowers the program's name and then compares it
// whole.
constexpr std::string_view browsers[] = {"chrome",  "msedge",      "brave",   "opera",
                                         "vivaldi", "vivaldi-bin", "chromium"};
constexpr std::string_view steam_programs[] = {"steam", "steamwebhelper"};

bool runs_one_of(const Platform& system, std::optional<ProcessId> process,
                 std::span<const std::string_view> programs)
{
    // No process, or one whose path cannot be had, is none of the programs.
    auto path = process ? system.processes->image_path(*process) : std::nullopt;
    return path && is_one_of(ascii_lower(file_name(*path)), programs);
}

bool nobody_is_signed_in_to_steam(const Platform& system)
{
    return system.registry->number(Registry::Root::CurrentUser, "Software\\Valve\\Steam\\ActiveProcess",
                                   "ActiveUser") == 0u;
}

bool is_steam_sign_in(const Platform& system, const ScreenWindow& window)
{
    auto kind = ascii_lower(window.window_class), title = to_lower(trim(window.title));
    // The window's own properties come first, so that the process is looked up only for the few
    // windows that pass.
    if (window.minimized || (kind != "sdl_app" && kind != "steam") || title.empty() ||
        !runs_one_of(system, window.process, steam_programs))
        return false;
    // Such a title is enough at any size, while a window with another title needs at least 420 by
    // 320.
    if (title.contains("sign in") || title.contains("log in") || title.contains("login"))
        return true;
    // In any other language it is the one large window that Steam shows while nobody is signed in.
    return title != "steam" && window.area.size.width >= 420 && window.area.size.height >= 320 &&
           nobody_is_signed_in_to_steam(system);
}

// Taking doubles lets the callers pass whatever numbers their areas hold; braces alone would
// refuse to narrow an integer variable.
Rect rect_of(double x, double y, double width, double height)
{
    return {x, y, width, height};
}

}

bool form_may_appear(const Platform& system)
{
    // Asked once, so that both lists judge the same program.
    auto process = system.desktop->foreground_process();
    return runs_one_of(system, process, browsers) || runs_one_of(system, process, steam_programs);
}

std::optional<FormWindow> find_steam_sign_in(const Platform& system)
{
    // The first match in the order of the list, whether or not it is in front.
    for (const auto& window : system.screens->windows())
        if (auto [x, y, size] = window.area; is_steam_sign_in(system, window))
            return FormWindow{.window = window.handle, .area = rect_of(x, y, size.width, size.height)};
    return std::nullopt;
}

std::optional<FormWindow> find_page_in_front(const Platform& system)
{
    auto front = system.desktop->front_window();
    if (!front || !runs_one_of(system, front->process, browsers))
        return std::nullopt;
    // The process is there, since runs_one_of says no without one.
    auto view = system.accessibility->front_window_of(*front->process);
    auto address = view ? view->address() : std::nullopt;
    // Text that is no address, such as "New tab", has no host and ends the search.
    auto host = address ? url_site_host(*address) : std::nullopt;
    if (!host)
        return std::nullopt;
    auto [x, y, width, height] = front->area;
    return FormWindow{host, url_path(*address), front->id, rect_of(x, y, width, height)};
}

}
