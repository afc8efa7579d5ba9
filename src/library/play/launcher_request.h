// Asking a game's launcher to start it, as a link on a web page would.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/platform.h"
#include "records/app.h"

namespace pexlo {

// "steam://rungameid/730"; none where the launcher takes no such requests, or the id would not survive in
// one.
std::optional<std::string> launcher_uri(GameSource source, std::string_view id);

// Hands the address to the launcher that the PC knows for it, else to the desktop's own program for it.
bool open_launcher_uri(const Platform& system, std::string_view uri);

}
