// What the names and places of running programs say about them.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "records/games.h"

namespace pexlo {

// These take a lower-case file name, with or without ".exe".
// Installers, crash reporters, anti-cheat services and the like, which run out of a game's folder and are not
// it.
bool is_helper(std::string_view name);
// Browsers, launchers, chats, editors and the like, which are no game wherever they lie and whoever started
// them.
bool is_never_game(std::string_view name);
// Shells, languages and emulators: of the system's own programs those that may be somebody's game.
bool runs_games(std::string_view name);

// "MyCoolGame-Win64.exe" is "My Cool Game Win64".
std::string program_display_name(std::string_view path);

// For picking a game by hand: the user's running programs by name, each once, without the system's own,
// browsers and drivers.
std::vector<RunningProgram> running_programs(const Platform& system);

}
