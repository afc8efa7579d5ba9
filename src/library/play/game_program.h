// The program inside a game's folder that is the game.
#pragma once

#include <optional>
#include <string>

#include "platform/platform.h"
#include "store/game_key.h"

namespace pexlo {

// The program that starts the game; none when several could be it.
std::optional<PcPath> find_game_exe(const Platform& system, const ScannedGame& game);

// The icon of the game's program as a data address. Looked for once in a run of Pexlo, then remembered.
std::optional<std::string> cached_exe_icon(const Platform& system, const ScannedGame& game);

}
