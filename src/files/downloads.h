#pragma once

#include <string_view>

#include "base/files.h"

namespace pexlo {

class Folders;

// Saves what came from elsewhere into the person's Downloads folder, under a name that is free and harmless.
// Kinds that could run are refused as word("unsafe"). Gives the file's path.
Result<Path> save_to_downloads(const Folders& folders, std::string_view name, std::string_view content,
                               std::string_view origin);

}
