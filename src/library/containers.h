// Folders that hold many things, and so are not one game's: one question for each use, from the few folders
// that no game can be to the many that may hold something else.
#pragma once

#include <string_view>

#include "platform/platform.h"

namespace pexlo {

// A whole drive, the system's folder, that of all programs, and what holds the home: a launcher that names
// one of these as a game's folder is wrong.
bool holds_all_programs(std::string_view folder, std::string_view home);

// Those, and what is called "Downloads", "Games" and the like: the search for a game's folder ends here.
bool is_container(const Platform& system, std::string_view folder);

// Those, and the folders directly in the home: a program here may have anything for a neighbour.
bool may_be_container(const Platform& system, std::string_view folder);

}
