#include "clips/clip_folder.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::string_view sidecar_ending = ".pexlo.json";
constexpr std::size_t longest_name = 255 - sidecar_ending.size(); // bytes

}

std::vector<FolderEntry> clip_folder_files(const Path& folder)
{
    auto files = folder_entries(folder);
    std::erase_if(files, [](const auto& entry) { return entry.kind != FolderEntry::Kind::File; });
    return files;
}

void prune_folder_to_size(const Path& folder, std::uint64_t limit)
{
    auto files = clip_folder_files(folder);
    std::ranges::sort(files, {}, &FolderEntry::modified);
    std::uint64_t total = 0;
    for (const auto& file : files)
        total += file.size;
    for (const auto& file : files)
        if (std::error_code error; total > limit && std::filesystem::remove(folder / file.name, error))
            total -= file.size;
}

Path sidecar_path(Path clip)
{
    return clip += sidecar_ending;
}

Result<ReservedFile> ReservedFile::reserve(const Path& folder, std::string_view stem,
                                           const std::function<std::string(int)>& ending)
{
    auto text = utf8_lossy(stem);
    for (int attempt = 1;; ++attempt) {
        auto end = ending(attempt);
        while (text.size() + end.size() > longest_name)
            text.resize(first_chars(text, count_chars(text) - 1).size());
        auto path = folder / (text + end);
        if (TRY(create_file(path, "")))
            return ReservedFile(std::move(path));
    }
}

ReservedFile::~ReservedFile()
{
    if (!path_.empty())
        discard(path_);
}

bool make_folder(const Path& folder)
{
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    return !error;
}

void discard(const Path& file_or_folder)
{
    std::error_code ignored;
    std::filesystem::remove_all(file_or_folder, ignored);
}

}
