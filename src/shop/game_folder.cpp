/*
 * Tells the files of a build from those the player made or changed, by size and then by a time
 * mark or the SHA-256, and moves or deletes them accordingly. An update first sorts the old
 * build's files while they still lie in the game's folder. Once that folder has become the
 * previous one and the new build has its place, carry_over moves the player's files across, and
 * retire_previous deletes the rest of the old build. Both rely on the sorted paths and do not
 * compare contents again.
 */
#include "shop/game_folder.h"

#include <algorithm>
#include <fstream>

#include <fcntl.h>
#include <sys/stat.h>

#include "base/folder.h"
#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using Kind = FolderEntry::Kind;

constexpr std::uint64_t most_settings = 1 << 20; // bytes of a file

bool is_folder(const Path& path)
{
    auto entry = entry_at(path);
    return entry && entry->kind == Kind::Folder;
}

// The mark is a file's time, to the fraction of a second: whoever writes to the file changes it. Some disks
// keep only tenths of microseconds, others no fraction at all, and there every file is read.
long mark_of(const BuildFile& file)
{
    // The result is a multiple of 100 ns from 100 to 999,999,900, so it survives a disk that keeps
    // tenths of microseconds, and it is never 0, which a disk without fractions would show for any
    // file. A digest that begins with 00000000 gives 100, one with 0000000a gives 1100.
    constexpr unsigned long fractions = 10'000'000;
    return static_cast<long>(std::stoul(file.sha256.substr(0, 8), nullptr, 16) % (fractions - 1) + 1) * 100;
}

// With every folder on the way to it.
void add_folders(std::set<std::string>& folders, std::string_view path)
{
    // For "a/b/c.txt" this adds "a" and "a/b" but not the last part. A path that is itself a
    // folder therefore needs a slash at its end, as carry_over gives the working folder.
    for (auto slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1))
        folders.insert(to_lower(path.substr(0, slash)));
}

// In lower case.
struct BuildPaths {
    std::set<std::string> files;
    std::set<std::string> folders; // also those of the former build, in which its files stay behind
};

void move_players_files(const Path& from, const Path& to, const std::string& way, const BuildPaths& build,
                        const FormerFiles& former)
{
    std::error_code failed; // what does not move stays, and keeps the previous folder alive
    for (const auto& entry : folder_entries(from)) {
        auto path = way + utf8_lossy(entry.name), path_in_build = to_lower(path);
        auto target = to / entry.name;
        // A folder that either build uses is walked entry by entry, since it may mix the build's
        // files with the player's. Any other folder is the player's and moves whole, by one
        // rename, if its name is free.
        if (entry.kind == Kind::Folder && build.folders.contains(path_in_build)) {
            bool is_new = fs::create_directory(target, failed);
            if (is_folder(target))
                move_players_files(from / entry.name, target, path + "/", build, former);
            // The folder was made only to receive files. The removal fails on a folder with
            // content, so it takes away just those that stayed empty.
            if (is_new)
                fs::remove(target, failed); // unless something came into it
        } else if (former.changed.contains(path) ||
                   (!former.as_built.contains(path) && !build.files.contains(path_in_build) &&
                    !entry_at(target))) {
            // For a changed file the rename replaces the one that the new build brought. Other
            // files get here only if nothing has their name in the build or at the target.
            fs::rename(from / entry.name, target, failed);
        }
    }
}

void remove_empty_folders(const Path& folder)
{
    // The innermost folders go first, so that a folder holding nothing but empty folders is empty
    // itself when its turn comes. The given folder goes too if nothing is left in it.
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
    // Each folder is checked before the path goes through it: for "a/b.txt" first the game's
    // folder, then "a". Looking only at the end would let a link in the middle lead elsewhere.
    for (auto part : split(path, '/')) {
        if (!is_folder(place))
            return std::nullopt;
        place /= part;
    }
    auto entry = entry_at(place);
    return entry && entry->kind == Kind::File ? std::optional(entry->size) : std::nullopt;
}

bool has_content(const Path& folder, const BuildFile& file, const std::function<bool(std::uint64_t)>& go_on)
{
    // A missing file or one of another size is refused here, without reading a byte.
    if (size_of_own_file(folder, file.path) != file.size)
        return false;
    crypto::Hash hash(crypto::Hash::Kind::Sha256);
    std::ifstream stream(folder / file.path, std::ios::binary);
    Bytes part(1 << 20, '\0');
    for (std::uint64_t read = 0; read < file.size;) {
        auto size = std::min<std::uint64_t>(part.size(), file.size - read);
        // `go_on` gets the running total and not the size of the part: a file of 2.5 MiB reports
        // 1, 2 and 2.5 MiB. An empty file reports nothing and goes straight to the comparison of
        // digests.
        if (!stream.read(part.data(), static_cast<std::streamsize>(size)) || !go_on(read += size))
            return false;
        hash.add({part.data(), size});
    }
    return hex_lower(hash.digest()) == file.sha256;
}

bool is_as_built(const Path& folder, const BuildFile& file)
{
    struct stat facts;
    // The cheap tests come first, and the file is read only if its mark does not match. stat would
    // follow a link, which size_of_own_file has ruled out by then.
    return size_of_own_file(folder, file.path) == file.size &&
           stat((folder / file.path).c_str(), &facts) == 0 &&
           (facts.st_mtim.tv_nsec == mark_of(file) || has_content(folder, file, [](auto) { return true; }));
}

void mark_as_built(const Path& folder, const BuildFile& file)
{
    auto path = folder / file.path;
    struct stat facts;
    if (stat(path.c_str(), &facts) != 0)
        return;
    // The access time and the full seconds stay as they are; only the fraction carries the mark.
    // If this fails, is_as_built still works but has to read the file.
    const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT},
                              {.tv_sec = facts.st_mtim.tv_sec, .tv_nsec = mark_of(file)}};
    utimensat(AT_FDCWD, path.c_str(), times, 0);
}

FormerFiles sort_former_files(const Path& folder, const BuildManifest& before, const BuildManifest& build)
{
    std::map<std::string_view, std::string_view> contents;
    for (const auto& file : build.files)
        contents.emplace(file.path, file.sha256);
    FormerFiles former;
    for (const auto& file : before.files) {
        auto now = contents.find(file.path);
        if (!size_of_own_file(folder, file.path))
            continue;
        // A file can end up in neither set. If the player altered a program and the new build
        // brings a different one, the new one is used and the altered one stays in the previous
        // folder. A changed settings file of 2 KiB counts as changed and keeps its place, and so
        // does a changed file of any size if both builds bring the same content for it.
        if (is_as_built(folder, file))
            former.as_built.insert(file.path);
        // The new version knows its own programs and data only. Settings and saves are small.
        else if (now != contents.end() &&
                 (now->second == file.sha256 || (size_of_own_file(folder, file.path) <= most_settings &&
                                                 !begins_as_program(folder / file.path))))
            former.changed.insert(file.path);
    }
    return former;
}

void carry_over(const GameFolder& folder, const BuildManifest& build, const FormerFiles& former)
{
    BuildPaths paths;
    for (const auto& file : build.files) {
        add_folders(paths.folders, file.path);
        paths.files.insert(to_lower(file.path));
    }
    // Without these, a folder that only the former build had would move whole and take that
    // build's old files into the new one.
    for (const auto& path : former.as_built)
        add_folders(paths.folders, path);
    // The working folder is made with the build, also where no file lies in it.
    add_folders(paths.folders, build.launch.workdir + "/");

    if (is_folder(folder.previous()))
        move_players_files(folder.previous(), folder.path, "", paths, former);
}

void retire_previous(const GameFolder& folder, const std::set<std::string>& files_of_its_build)
{
    std::error_code failed;
    auto previous = folder.previous();
    // These paths are deleted without another look at their content, so they must be the ones
    // found to be as built.
    for (const auto& path : files_of_its_build)
        if (size_of_own_file(previous, path))
            fs::remove(previous / path, failed);
    if (is_folder(previous))
        remove_empty_folders(previous);
    if (!entry_at(previous))
        return;
    // The first free name is taken: "NAME (old files)", then "NAME (old files 2)", and so on.
    auto kept = Path(folder.path) += " (old files)";
    for (int number = 2; entry_at(kept); ++number)
        kept = Path(folder.path) += " (old files " + std::to_string(number) + ")";
    fs::rename(previous, kept, failed);
}

Result<std::uint64_t> remove_game_files(const Path& folder, const BuildManifest& build)
{
    std::uint64_t freed = 0;
    for (const auto& file : build.files) {
        // Changed files are passed over and keep their folders alive. So are missing ones, which
        // lets a removal that stopped halfway be run again; the bytes freed are then those of the
        // later run only.
        if (!is_as_built(folder, file))
            continue;
        std::error_code failed;
        fs::remove(folder / file.path, failed);
        if (failed)
            return said("The system would not let Pexlo remove the game's files. If the game is running, "
                        "close it first.");
        freed += file.size;
    }
    if (is_folder(folder))
        remove_empty_folders(folder);
    return freed;
}

bool begins_as_program(const Path& file)
{
    std::ifstream stream(file, std::ios::binary);
    // What a shorter file does not fill stays zero, so a file of two bytes can still match "#!" or
    // "MZ", and one that cannot be opened matches nothing.
    std::string beginning(4, '\0');
    stream.read(beginning.data(), std::ssize(beginning));
    return beginning == "\177ELF" || beginning.starts_with("#!") || beginning.starts_with("MZ");
}

}
