#pragma once

#include "core/core.h"

namespace pexlo {

// Puts the icon into the tray, or brings it up to date with the game that is being played.
void refresh_tray(Core& core);

// Without a tray nothing shows that the program goes on behind its closed window: a note says so, once.
void tell_of_missing_tray(Core& core, std::function<bool()> has_tray);

}
