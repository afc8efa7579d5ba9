// The games that the PC's launchers have installed, read from the files and registry keys that they leave
// behind. No launcher is started or asked, nothing is written, and what does not read costs that one game.
#pragma once

#include <vector>

#include "platform/platform.h"
#include "store/game_key.h"

namespace pexlo {

// Each game once, and only those whose folder is there. Takes a while: never on the window thread.
std::vector<ScannedGame> scan_installed_games(const Platform& system);

}
