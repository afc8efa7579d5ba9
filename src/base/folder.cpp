#include "base/folder.h"

#include <algorithm>

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

namespace pexlo {

namespace {

std::optional<FolderEntry> examine(int folder, const char* path, std::string name)
{
    struct stat facts;
    if (fstatat(folder, path, &facts, AT_SYMLINK_NOFOLLOW) != 0)
        return std::nullopt;
    using enum FolderEntry::Kind;
    auto kind = S_ISREG(facts.st_mode) ? File : S_ISDIR(facts.st_mode) ? Folder : Other;
    constexpr std::int64_t latest = INT64_MAX / 1000 - 1;
    auto seconds = std::min<std::int64_t>(facts.st_mtim.tv_sec, latest);
    return FolderEntry{std::move(name), kind, static_cast<std::uint64_t>(facts.st_size),
                       seconds < 0 ? 0 : seconds * 1000 + facts.st_mtim.tv_nsec / 1'000'000};
}

}

std::vector<FolderEntry> folder_entries(const Path& folder)
{
    std::vector<FolderEntry> entries;
    auto* listing = opendir(folder.c_str());
    if (!listing)
        return entries;
    while (const auto* found = readdir(listing))
        if (std::string_view name = found->d_name; name != "." && name != "..")
            if (auto entry = examine(dirfd(listing), found->d_name, std::string(name)))
                entries.push_back(*std::move(entry));
    closedir(listing);
    return entries;
}

std::optional<FolderEntry> entry_at(const Path& path)
{
    return examine(AT_FDCWD, path.c_str(), path.filename().string());
}

}
