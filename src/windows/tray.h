#pragma once

#include "core/core.h"

namespace pexlo {

// Puts the icon into the tray, or brings it up to date with the game that is being played.
void refresh_tray(Core& core);

}
