#include "platform/linux/mounts.h"

#include <vector>

#include <fmt/format.h>

#include "base/files.h"
#include "base/text.h"

namespace pexlo {

namespace {

// `folder` of a file system, seen as `point`.
struct Mount {
    std::string device, folder, point;
};

// The same for every process that a path leads to the same file.
struct Place {
    std::string device, path;
    bool operator==(const Place&) const = default;
};

// White space and backslashes stand as "\040".
std::string unescaped(std::string_view text)
{
    std::string plain;
    for (std::size_t i = 0; i < text.size(); ++i)
        if (text[i] == '\\' && i + 3 < text.size()) {
            plain +=
                static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + text[i + 3] - '0');
            i += 3;
        } else {
            plain += text[i];
        }
    return plain;
}

// "36 35 98:0 /folder /point rw,noatime …"
std::vector<Mount> mounts_of(std::string_view process)
{
    std::vector<Mount> mounts;
    auto table = read_file(fmt::format("/proc/{}/mountinfo", process)).value_or("");
    for (auto line : split(table, '\n'))
        if (auto fields = split(line, ' '); fields.size() > 4)
            mounts.push_back({std::string(fields[2]), unescaped(fields[3]), unescaped(fields[4])});
    return mounts;
}

bool is_inside(std::string_view path, std::string_view folder)
{
    return folder == "/" ||
           (path.starts_with(folder) && (path.size() == folder.size() || path[folder.size()] == '/'));
}

// Where a path inside one folder leads inside another.
std::string moved(std::string_view path, std::string_view from, std::string_view to)
{
    auto rest = from == "/" ? path : path.substr(from.size());
    auto result = (to == "/" ? std::string() : std::string(to)).append(rest == "/" ? "" : rest);
    return result.empty() ? "/" : result;
}

std::optional<Place> place_of(const std::vector<Mount>& mounts, std::string_view path)
{
    const Mount* nearest = nullptr; // of several at one point the last one hides the others
    for (const auto& mount : mounts)
        if (is_inside(path, mount.point) && (!nearest || mount.point.size() >= nearest->point.size()))
            nearest = &mount;
    if (!nearest)
        return std::nullopt;
    return Place{nearest->device, moved(path, nearest->point, nearest->folder)};
}

bool sees_our_mounts(ProcessId process)
{
    std::error_code unknown;
    auto theirs = std::filesystem::read_symlink(fmt::format("/proc/{}/ns/mnt", process), unknown);
    return unknown || theirs == std::filesystem::read_symlink("/proc/self/ns/mnt", unknown);
}

}

std::string path_out_here(ProcessId process, std::string path)
{
    if (sees_our_mounts(process))
        return path;
    auto place = place_of(mounts_of(std::to_string(process)), path);
    auto ours = mounts_of("self");
    if (!place || place_of(ours, path) == place)
        return path;
    for (const auto& mount : ours) {
        if (mount.device != place->device || !is_inside(place->path, mount.folder))
            continue;
        auto here = moved(place->path, mount.folder, mount.point);
        if (place_of(ours, here) == place)
            return here;
    }
    return path;
}

}
