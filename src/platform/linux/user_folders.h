// Where the desktop says that this user's things lie.
#pragma once

#include <string_view>

#include "base/files.h"

namespace pexlo {

Path config_folder(const Path& home);
Path autostart_folder(const Path& home);
// user_folder(home, "XDG_DOWNLOAD_DIR", "Downloads")
Path user_folder(const Path& home, std::string_view key, std::string_view otherwise);

}
