// What lies in a folder, at one question to the system for each entry: some folders hold tens of thousands.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/files.h"

namespace pexlo {

struct FolderEntry {
    // A link is Other, whatever it leads to.
    enum class Kind { File, Folder, Other };

    std::string name;
    Kind kind = Kind::Other;
    std::uint64_t size = 0;
    std::int64_t modified = 0; // unix milliseconds; 0 for a time before 1970
};

// In the system's order. What cannot be examined is left out.
std::vector<FolderEntry> folder_entries(const Path& folder);
std::optional<FolderEntry> entry_at(const Path& path);

}
