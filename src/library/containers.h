// Folders that hold many things, and so are not one game's, by their name or by where they lie on this PC.
#pragma once

#include <string_view>

#include "platform/platform.h"

namespace pexlo {

// "Downloads", a whole drive, a home and what is above it: the search for a game's folder ends here.
bool is_container(const Platform& system, std::string_view folder);

// Those, and the folders directly in the home: a program here may have anything for a neighbour.
bool may_be_container(const Platform& system, std::string_view folder);

}
