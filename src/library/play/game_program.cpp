/*
 * Picks two programs out of a game's folder, which need not be the same: the one that starts it
 * and the one whose icon stands for it. The first is sought by the launcher's names in the folder
 * and a few usual ones below it, then guessed if a single candidate is left. The second is sought
 * by the same names in a walk of three levels, then taken as the largest likely program at the
 * top. Icons are kept by game key for the life of the process, and so is the answer that there is
 * none.
 */
#include "library/play/game_program.h"

#include <algorithm>
#include <map>

#include "base/files.h"
#include "base/guarded.h"
#include "base/text.h"
#include "pixels/pixels.h"
#include "platform/drives.h"
#include "platform/pc_path.h"
#include "platform/program_file.h"

namespace pexlo {

namespace {

constexpr int icon_size = 128;
// Folders count as well as files. A walk that has used this up just ends, as if there were nothing
// more; face_of grants it anew to each of its two walks.
constexpr int most_entries = 4000; // looked at in one search for a program

// Where games keep the program that starts them.
constexpr std::string_view program_folders[] = {"bin",   "bin64", "bin32",          "x64",
                                                "win64", "game",  "binaries\\win64"};

// Parts of names, in small letters, found at any place: "unins" rules out unins000.exe and "crash"
// CrashReporter.exe. They limit the guess only; a name that the launcher gave is not held against
// them.
constexpr std::string_view not_the_start[] = {"unins",   "crash",    "setup",     "redist",
                                              "dxsetup", "vcredist", "vc_redist", "dotnet",
                                              "report",  "helper",   "updater",   "config"};
// Used only when no known name was found, so a name from the launcher lends its icon even if it
// holds one of these words.
constexpr std::string_view not_the_face[] = {
    "unins",  "crash",  "setup",  "redist",  "vcredist",      "vc_redist", "dxsetup",
    "dotnet", "helper", "report", "updater", "easyanticheat", "beclient",  "cleanup",
};

// The name must be in small letters already. The length is a template parameter so that both
// lists, which differ in length, can be passed as they are.
template <std::size_t count>
bool is_plain_exe(std::string_view lower_name, const std::string_view (&others)[count])
{
    return lower_name.ends_with(".exe") &&
           std::ranges::none_of(others, [&](auto word) { return lower_name.contains(word); });
}

// The small letters are for comparing; the name as the disk spells it is what goes into the path
// given back.
struct File {
    std::string name, lower_name;
};

// A folder that is missing or cannot be read gives an empty list, so callers can try folders
// without asking first whether they exist.
std::vector<File> files_in(const Platform& system, std::string_view folder)
{
    std::vector<File> files;
    auto native = system.drives->to_native(folder);
    std::error_code error;
    if (!native)
        return files;
    // Errors go into `error` instead of being thrown; one in the middle ends the loop and keeps
    // the files read so far.
    for (std::filesystem::directory_iterator entry(*native, error), end; !error && entry != end;
         entry.increment(error)) {
        std::error_code unknown;
        if (!entry->is_regular_file(unknown)) // through links too
            continue;
        auto name = utf8_lossy(entry->path().filename().native());
        files.push_back({name, to_lower(name)});
    }
    return files;
}

// Shows files to `visit` until that gives true, folder by folder and not through links.
template <class Visit>
bool walk_files(const Path& folder, int depth, int& budget, Visit&& visit)
{
    // Folders wait here until all files of this one were shown, so a file near the top is met
    // before those below it.
    std::vector<Path> below;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end && budget > 0;
         entry.increment(error)) {
        // A reference, so all levels of the walk draw on the same number.
        --budget;
        std::error_code unknown;
        // Looks at the link itself, not at what it points to. A link is thus neither file nor
        // folder here, and one that leads back up cannot send the walk in circles.
        auto kind = entry->symlink_status(unknown).type();
        if (kind == std::filesystem::file_type::directory)
            below.push_back(entry->path());
        else if (kind == std::filesystem::file_type::regular && visit(*entry))
            return true;
    }
    // Depth 1 is this folder alone. With 3, a\b\Game.exe is still seen and a\b\c\Deep.exe is not.
    // The first true ends the whole walk.
    return depth > 1 && std::ranges::any_of(below, [&](const Path& next) {
               return walk_files(next, depth - 1, budget, visit);
           });
}

// The program whose icon people know the game by.
std::optional<Path> face_of(const Path& folder, const std::vector<std::string>& exe_names)
{
    std::optional<Path> found;
    int budget = most_entries;
    auto is_known = [&](const std::filesystem::directory_entry& file) {
        auto name = file.path().filename().string();
        if (std::ranges::none_of(exe_names,
                                 [&](auto& known) { return equal_ignoring_ascii_case(known, name); }))
            return false;
        found = file.path();
        return true;
    };
    // The first file met wins, whatever its place among the names. If none is met, `found` is
    // still empty, which the search by size below relies on.
    if (!exe_names.empty() && walk_files(folder, 3, budget, is_known))
        return found;

    std::uintmax_t largest = 0;
    budget = most_entries;
    // Always answers false, so that every file of the folder is compared and the walk does not end
    // at the first.
    walk_files(folder, 1, budget, [&](const std::filesystem::directory_entry& file) {
        if (!is_plain_exe(to_lower(utf8_lossy(file.path().filename().native())), not_the_face))
            return false;
        std::error_code unknown;
        auto size = file.file_size(unknown);
        size = unknown ? 0 : size;
        // The test for `found` lets the first program in even when its size is 0 or unknown. Of
        // two equally large ones the first met stays.
        if (!found || size > largest) {
            found = file.path();
            largest = size;
        }
        return false;
    });
    return found;
}

// Each step needs the one before and hands on its failure, so whatever is missing, the result is
// simply no icon. The search works on real paths, the reading of icons on PC paths, hence the way
// there and back.
std::optional<std::string> exe_icon(const Platform& system, const ScannedGame& game)
{
    auto folder = game.install_dir.empty() ? std::nullopt : system.drives->to_native(game.install_dir);
    auto native = folder ? face_of(*folder, game.exe_names) : std::nullopt;
    auto program = native ? system.drives->to_windows(*native) : std::nullopt;
    auto icon = program ? system.program_file->icon(*program, icon_size) : std::nullopt;
    return icon ? std::optional(to_data_url("image/png", icon->png)) : std::nullopt;
}

}

std::optional<PcPath> find_game_exe(const Platform& system, const ScannedGame& game)
{
    if (game.install_dir.empty())
        return std::nullopt;
    auto own_files = files_in(system, game.install_dir);
    // Within one folder the order of the launcher's names decides. Case is ignored, and the path
    // has the file's own spelling.
    auto known_in = [&](const PcPath& folder, const std::vector<File>& files) -> std::optional<PcPath> {
        for (const auto& exe : game.exe_names)
            if (auto file = std::ranges::find(files, to_lower(exe), &File::lower_name); file != files.end())
                return join(folder, file->name);
        return std::nullopt;
    };
    if (!game.exe_names.empty()) {
        if (auto program = known_in(game.install_dir, own_files))
            return program;
        // Folder by folder, with all names tried in each: bin\Second.exe wins over
        // Binaries\Win64\First.exe even if first.exe is the first name.
        for (auto below : program_folders) {
            auto folder = join(game.install_dir, below);
            if (auto program = known_in(folder, files_in(system, folder)))
                return program;
        }
    }

    // Reached with no names, or when none of them was found. Only the game's own folder is guessed
    // from, and only a single remaining program counts: Game.exe beside unins000.exe is clear,
    // Game.exe beside Editor.exe is not.
    std::erase_if(own_files, [](const File& file) { return !is_plain_exe(file.lower_name, not_the_start); });
    return own_files.size() == 1 ? std::optional(join(game.install_dir, own_files[0].name)) : std::nullopt;
}

std::optional<std::string> cached_exe_icon(const Platform& system, const ScannedGame& game)
{
    // The inner optional tells "looked and found none" from "not looked yet", so a game without an
    // icon is not searched for again.
    static Guarded<std::map<std::string, std::optional<std::string>>> icons;
    auto key = game.key();
    {
        // The lock is held for the look-up only, not during the slow search of the disk. Two
        // callers may therefore search for the same game at once; the later one just writes over
        // the earlier.
        auto known = icons.lock();
        if (auto icon = known->find(key); icon != known->end())
            return icon->second;
    }
    auto icon = exe_icon(system, game);
    icons.lock()->insert_or_assign(key, icon);
    return icon;
}

}
