#include "shop/game_folder.h"

#include "base/folder.h"
#include "base/text.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using Kind = FolderEntry::Kind;

bool is_folder(const Path& path)
{
    auto entry = entry_at(path);
    return entry && entry->kind == Kind::Folder;
}

// In lower case.
struct BuildPaths {
    std::set<std::string> files, folders;
};

void move_others(const Path& from, const Path& to, const std::string& way, const BuildPaths& build)
{
    std::error_code failed; // what does not move stays, and keeps the previous folder alive
    for (const auto& entry : folder_entries(from)) {
        auto path = way + to_lower(utf8_lossy(entry.name));
        auto target = to / entry.name;
        if (entry.kind == Kind::Folder && build.folders.contains(path)) {
            fs::create_directory(target, failed);
            if (is_folder(target))
                move_others(from / entry.name, target, path + "/", build);
        } else if (!build.files.contains(path) && !entry_at(target)) {
            fs::rename(from / entry.name, target, failed);
        }
    }
}

// False also when a part of it cannot be looked into.
bool holds_only(const Path& folder, const std::set<std::string>& files)
{
    std::error_code failed;
    for (fs::recursive_directory_iterator entry(folder, failed), end; !failed && entry != end;
         entry.increment(failed)) {
        auto status = entry->symlink_status(failed);
        if (!fs::is_directory(status) && !(fs::is_regular_file(status) &&
                                           files.contains(entry->path().lexically_relative(folder).string())))
            return false;
    }
    return !failed;
}

void remove_empty_folders(const Path& folder)
{
    for (const auto& entry : folder_entries(folder))
        if (entry.kind == Kind::Folder)
            remove_empty_folders(folder / entry.name);
    std::error_code not_empty;
    fs::remove(folder, not_empty);
}

}

std::optional<std::uint64_t> size_of_own_file(const Path& folder, std::string_view path)
{
    auto place = folder;
    for (auto part : split(path, '/')) {
        if (!is_folder(place))
            return std::nullopt;
        place /= part;
    }
    auto entry = entry_at(place);
    return entry && entry->kind == Kind::File ? std::optional(entry->size) : std::nullopt;
}

void carry_over(const GameFolder& folder, const BuildManifest& build)
{
    BuildPaths paths;
    for (const auto& file : build.files) {
        auto path = to_lower(file.path);
        for (auto slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1))
            paths.folders.insert(path.substr(0, slash));
        paths.files.insert(std::move(path));
    }
    // The working folder is made with the build, also where no file lies in it.
    auto workdir = to_lower(build.launch.workdir) + "/";
    for (auto slash = workdir.find('/'); slash != workdir.npos; slash = workdir.find('/', slash + 1))
        paths.folders.insert(workdir.substr(0, slash));

    if (is_folder(folder.previous()))
        move_others(folder.previous(), folder.path, "", paths);
}

void retire_previous(const GameFolder& folder, const std::set<std::string>& files_of_its_build)
{
    std::error_code failed;
    auto previous = folder.previous();
    if (is_folder(previous) && holds_only(previous, files_of_its_build))
        fs::remove_all(previous, failed);
    if (!entry_at(previous))
        return;
    auto kept = Path(folder.path) += " (old files)";
    for (int number = 2; entry_at(kept); ++number)
        kept = Path(folder.path) += " (old files " + std::to_string(number) + ")";
    fs::rename(previous, kept, failed);
}

Result<std::uint64_t> remove_game_files(const Path& folder, const BuildManifest& build)
{
    std::uint64_t freed = 0;
    for (const auto& file : build.files) {
        auto size = size_of_own_file(folder, file.path);
        if (!size)
            continue;
        std::error_code failed;
        fs::remove(folder / file.path, failed);
        if (failed)
            return said("The system would not let Pexlo remove the game's files. If the game is running, "
                        "close it first.");
        freed += *size;
    }
    if (is_folder(folder))
        remove_empty_folders(folder);
    return freed;
}

}
