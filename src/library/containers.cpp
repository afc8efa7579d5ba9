#include "library/containers.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "platform/drives.h"
#include "platform/folders.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::array<std::string_view, 19> names = {
    "users",   "desktop",  "documents", "downloads", "program files", "program files (x86)", "games",
    "game",    "my games", "appdata",   "local",     "roaming",       "programdata",         "temp",
    "windows", "system32", "steamapps", "common",    "onedrive"};

// Directly on a drive.
constexpr std::array<std::string_view, 4> program_folders = {"program files", "program files (x86)",
                                                             "programdata", "windows"};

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

bool has_container_name(std::string_view folder)
{
    auto name = to_lower(file_name(folder));
    if (name.empty() || holds(names, name))
        return true;
    // A game may have a "bin" of its own; these hold the programs of the whole system.
    constexpr std::array<std::string_view, 4> owners = {"", "usr", "local", ".local"};
    return name == "bin" && holds(owners, file_name(parent_folder(folder)));
}

}

bool holds_all_programs(std::string_view folder, std::string_view home)
{
    auto name = to_lower(file_name(folder));
    bool on_drive = file_name(parent_folder(folder)).empty();
    return name.empty() || (on_drive && holds(program_folders, name)) ||
           normalize_dir(home).starts_with(normalize_dir(folder));
}

bool is_container(const Platform& system, std::string_view folder)
{
    if (has_container_name(folder) || equal_ignoring_ascii_case(file_name(parent_folder(folder)), "users"))
        return true;
    auto place = real(system, folder), home = real(system.folders->home());
    bool holds_home =
        !place.empty() &&
        std::mismatch(place.begin(), place.end(), home.begin(), home.end()).first == place.end();
    // In the person's language, and perhaps on a drive that sleeps.
    auto downloads = system.folders->downloads();
    return holds_home || place == "/opt" || place == "/tmp" ||
           (place.filename() == downloads.filename() && place == real(downloads));
}

bool may_be_container(const Platform& system, std::string_view folder)
{
    return is_container(system, folder) || real(system, folder).parent_path() == real(system.folders->home());
}

}
