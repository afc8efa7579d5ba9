// The folder that clips are kept in, as keeping it within its size limit sees it.
#pragma once

#include <cstdint>
#include <vector>

#include "base/files.h"

namespace pexlo {

struct ClipFolderFile {
    std::filesystem::file_time_type modified;
    std::uint64_t size = 0; // bytes
    Path path;
};

// The files that lie directly in the folder. A link is none, whatever it leads to: deleting it frees nothing.
std::vector<ClipFolderFile> clip_folder_files(const Path& folder);

}
