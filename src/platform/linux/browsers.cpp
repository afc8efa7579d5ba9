/*
 * Names the Chromium-based browsers and the Local State files to look for, without checking that
 * they exist.
 */
#include <cstdlib>

#include "platform/browser.h"
#include "platform/linux/services.h"

namespace pexlo {

std::vector<Browser> linux_browsers(const Path& home)
{
    const char* chosen = std::getenv("XDG_CONFIG_HOME");
    // A relative or empty XDG_CONFIG_HOME counts as unset: "conf" gives home/.config, while
    // "/srv/conf" is taken as it is.
    auto config = chosen && *chosen == '/' ? Path(chosen) : home / ".config";
    auto state_in = [&](const char* folder) { return config / folder / "Local State"; };
    return {
        {"chrome", "Chrome", "chrome", {state_in("google-chrome")}},
        {"brave", "Brave", "brave", {state_in("BraveSoftware/Brave-Browser")}},
        {"edge", "Edge", "msedge", {state_in("microsoft-edge")}},
        {"opera", "Opera", "opera", {state_in("opera"), state_in("opera-gx")}},
        {"vivaldi", "Vivaldi", "vivaldi-bin", {state_in("vivaldi")}},
        {"chromium", "Chromium", "chromium", {state_in("chromium")}},
    };
}

}
