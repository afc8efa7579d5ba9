#include "library/containers.h"

#include <algorithm>

#include "base/text.h"
#include "library/game_names.h"
#include "platform/drives.h"
#include "platform/folders.h"

namespace pexlo {

namespace {

// Without links and without a slash at its end; empty when it cannot be told.
Path real(const Path& folder)
{
    std::error_code unknown;
    auto path = std::filesystem::weakly_canonical(folder, unknown);
    return path.has_filename() ? path : path.parent_path();
}

// As the system names it: any folder may have a drive letter of its own.
Path real(const Platform& system, std::string_view folder)
{
    auto native = system.drives->to_native(folder);
    return native ? real(*native) : Path();
}

}

bool is_container(const Platform& system, std::string_view folder)
{
    if (is_container_folder(folder) || equal_ignoring_ascii_case(file_name(parent_folder(folder)), "users"))
        return true;
    auto place = real(system, folder), home = real(system.folders->home());
    bool holds_home =
        !place.empty() &&
        std::mismatch(place.begin(), place.end(), home.begin(), home.end()).first == place.end();
    return holds_home || place == "/opt" || place == "/tmp";
}

bool may_be_container(const Platform& system, std::string_view folder)
{
    return is_container(system, folder) || real(system, folder).parent_path() == real(system.folders->home());
}

}
