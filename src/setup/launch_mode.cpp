/*
 * Turns the command line into a LaunchMode. The switches are tried in a fixed order, removal
 * before update, and with neither the place of the program decides between running and setting up.
 */
#include "setup/launch_mode.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

// After an update the person wants to see the program, however it was started before.
bool is_forwarded_arg(std::string_view argument)
{
    return !equal_ignoring_ascii_case(argument, "--background") &&
           !equal_ignoring_ascii_case(argument, "--quit");
}

}

LaunchMode parse_launch_mode(const std::vector<std::string>& arguments, bool installed)
{
    using Kind = LaunchMode::Kind;
    auto end = arguments.end();
    auto find = [&](std::string_view name) {
        return std::ranges::find_if(arguments,
                                    [&](auto& each) { return equal_ignoring_ascii_case(each, name); });
    };
    bool quiet = find("--quiet") != end;
    // The count includes the switch itself, so a last `--uninstall-run` gives 1 and falls through
    // for want of a folder. This switch must match exactly, case included.
    if (auto run = std::ranges::find(arguments, "--uninstall-run"); end - run >= 2)
        return {.kind = Kind::UninstallRun, .quiet = quiet, .folder = run[1]};
    if (find("--uninstall") != end)
        return {.kind = Kind::Uninstall, .quiet = quiet};
    if (find("/UPDATE") == end)
        return {.kind = installed ? Kind::Normal : Kind::Setup, .quiet = quiet};

    LaunchMode mode{.kind = Kind::Setup, .quiet = quiet, .update = true, .restart = find("/R") != end};
    // What follows /ARGS goes to the program that setup starts.
    if (auto own = find("/ARGS"); own != end)
        std::copy_if(own + 1, end, std::back_inserter(mode.arguments), is_forwarded_arg);
    return mode;
}

}
