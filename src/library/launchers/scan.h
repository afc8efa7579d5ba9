// The games that the PC's launchers have installed, read from the files and registry keys that they leave
// behind. No launcher is started or asked, nothing is written, and what does not read costs that one game.
#pragma once

#include <optional>
#include <vector>

#include "platform/platform.h"
#include "store/game_key.h"

namespace pexlo {

// Each game once, and only those whose folder is there. Takes a while: never on the window thread.
std::vector<ScannedGame> scan_installed_games(const Platform& system);

// Where a game's folder really lies, if it is there, since its processes will say so: people move games to
// other disks and leave a link behind, and a disk may get a letter of its own.
std::optional<PcPath> real_folder(const Drives& drives, const PcPath& folder);

}
