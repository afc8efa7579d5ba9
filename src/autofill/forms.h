// Windows of other programs in which somebody may be about to sign in.
#pragma once

#include <optional>
#include <string>

#include "platform/platform.h"
#include "shell/shell.h"

namespace pexlo {

struct FormWindow {
    std::optional<std::string> host; // of a browser's page; none for Steam
    std::string path;
    std::uint64_t window = 0;
    Rect area; // in the screen's own pixels
};

// A browser or Steam, where a form can appear at any time.
bool form_may_appear(const Platform& system);
std::optional<FormWindow> find_steam_sign_in(const Platform& system);
// Whatever page of whatever site it is.
std::optional<FormWindow> find_page_in_front(const Platform& system);

}
