#pragma once

#include <string>
#include <vector>

#include "core/core.h"

namespace pexlo {

// Acts on the first of the program's own links among the arguments of a start:
// "pexlo://channel/SERVER/CHANNEL", else "pexlo://server/INVITATION". The main window's page is told, and
// finds the request when it asks later.
bool open_links(Core& core, const std::vector<std::string>& arguments);

}
