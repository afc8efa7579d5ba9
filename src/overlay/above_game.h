// What both windows of the overlay have in common.
#pragma once

#include "platform/desktop.h"
#include "shell/shell.h"

namespace pexlo {

// The monitor of the window, without one the main one; in logical pixels.
Rect monitor_of(const Shell& shell, const std::optional<FrontWindow>& window);

// Clear, on top and not shown yet.
WindowOptions above_game(std::string_view label, std::string title, Rect place);

}
