#include "clips/clip_folder.h"

namespace pexlo {

std::vector<ClipFolderFile> clip_folder_files(const Path& folder)
{
    std::vector<ClipFolderFile> files;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        // One that goes away meanwhile, or cannot be examined, is left out.
        std::error_code unknown;
        if (entry->symlink_status(unknown).type() != std::filesystem::file_type::regular)
            continue;
        ClipFolderFile file{entry->last_write_time(unknown), 0, entry->path()};
        if (!unknown)
            file.size = entry->file_size(unknown);
        if (!unknown)
            files.push_back(std::move(file));
    }
    return files;
}

}
