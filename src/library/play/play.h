// Starting and stopping games. Neither counts the play: the tracker notices these games like any other.
#pragma once

#include <string_view>

#include "core/commands.h"

namespace pexlo {

// Through the game's launcher where that takes requests, else by its own program.
Result<> launch_game(Core& core, std::string_view key);

// Asks the game's windows to close, or its processes to end where it has none. `force` does not ask.
Result<> stop_game(Core& core, std::string_view key, bool force);

void add_play_commands(Commands& commands); // play_game, stop_game

}
