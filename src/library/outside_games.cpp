/*
 * Watches how long programs are in use and decides, once one has been used long enough, whether it
 * is a game. The caller reports a running program again and again to look_at, which adds up the
 * time per path in candidates_. Only past the threshold are the path, the folders around the
 * program and its product name examined, and the verdict is kept so that this work isn't repeated.
 * A game comes back with its folder, its name and, if a file tells it, its Steam id. end_runs
 * marks all runs as over without losing the time played so far.
 */
#include "library/outside_games.h"

#include <algorithm>
#include <array>
#include <set>
#include <utility>

#include "base/text.h"
#include "library/containers.h"
#include "library/game_names.h"
#include "library/launchers/vdf.h"
#include "library/play/programs.h"
#include "platform/pc_files.h"
#include "platform/program_file.h"

namespace pexlo {

namespace {

// Reached by adding up all runs of a program, not by one run alone.
constexpr std::int64_t enough_play = 180; // seconds
constexpr std::size_t most_candidates = 256;

// The game's own folder is above these.
constexpr std::array<std::string_view, 12> build_folders = {"bin",     "bin32",    "bin64",  "binaries",
                                                            "win64",   "win32",    "x64",    "x86",
                                                            "release", "shipping", "retail", "app"};

// Kept in lower case, as they are compared with a lowered product name.
constexpr std::array<std::string_view, 8> engine_names = {
    "unity", "unreal engine", "unrealengine", "game", "application", "player", "microsoft", "godot engine"};

// Expects the result of normalize_dir, since the places are spelled in lower case with
// backslashes. The backslashes around them make whole folder names match: "\mywindowsapps\" is not
// "\windowsapps\".
bool is_system_place(std::string_view normalized)
{
    constexpr std::array<std::string_view, 4> places = {"\\windowsapps\\", "\\program files\\common files\\",
                                                        "\\appdata\\local\\microsoft\\", "\\$recycle.bin\\"};
    return normalized.starts_with("c:\\windows\\") ||
           std::ranges::any_of(places, [&](auto place) { return normalized.find(place) != normalized.npos; });
}

// One engine builds into GAME\Binaries\Win64: the folder above "Binaries".
std::optional<PcPath> folder_above_binaries(const Platform& system, std::string_view exe_path)
{
    // Goes through the path from the left, one folder at a time. The first "binaries" settles the
    // matter, even if another one follows deeper down.
    for (std::size_t begin = 0; begin < exe_path.size();) {
        auto end = std::min(exe_path.find_first_of("\\/", begin), exe_path.size());
        if (equal_ignoring_ascii_case(exe_path.substr(begin, end - begin), "binaries")) {
            // Without the limit, substr would throw when "binaries" ends the path.
            auto next = exe_path.substr(std::min(end + 1, exe_path.size()));
            auto target = to_lower(next.substr(0, next.find_first_of("\\/")));
            // For C:\Games\Otter\Binaries\Win64\Otter.exe this is C:\Games\Otter.
            auto above = begin > 0 ? parent_folder(exe_path.substr(0, end)) : std::string_view();
            if ((target == "win64" || target == "win32" || target == "wingdk" || target == "linux") &&
                !above.empty() && !is_container(system, above) && is_folder(*system.drives, above))
                return PcPath(above);
            return std::nullopt;
        }
        begin = end + 1;
    }
    return std::nullopt;
}

// Both the names and the stem must be in lower case already. A single mark is enough, but "renpy"
// counts only together with "lib", and "www" only with "package.json", being too common alone.
bool has_game_files(const std::set<std::string>& names, std::string_view lower_stem)
{
    constexpr std::array<std::string_view, 10> marks = {
        "steam_api.dll",          "steam_api64.dll",  "steam_appid.txt",
        "unityplayer.dll",        "gameassembly.dll", "data.win",
        "monogame.framework.dll", "fna.dll",          "microsoft.xna.framework.dll",
        "libsteam_api.so"};
    return std::ranges::any_of(marks, [&](auto mark) { return names.contains(std::string(mark)); }) ||
           names.contains(std::string(lower_stem) + "_data") ||
           std::ranges::any_of(names, [](const auto& name) { return name.ends_with(".pck"); }) ||
           (names.contains("renpy") && names.contains("lib")) ||
           (names.contains("www") && names.contains("package.json"));
}

// The nearest folder that holds what engines leave beside a game: the program's own or one of the three
// above.
std::optional<PcPath> folder_with_game_files(const Platform& system, std::string_view exe_path)
{
    auto stem = to_lower(file_stem(exe_path));
    auto folder = parent_folder(exe_path);
    // The folder is a view into exe_path and gets shorter with each step.
    for (int level = 0; level < 4; ++level, folder = parent_folder(folder)) {
        // GOG's installers for Linux lay GAME/gameinfo and GAME/game.
        if (auto above = parent_folder(folder); equal_ignoring_ascii_case(file_name(folder), "game") &&
                                                is_file(*system.drives, join(above, "gameinfo")))
            return PcPath(above);
        // A container holds many games, so a mark found there could belong to a different one. The
        // search ends before its files are listed.
        if (folder.empty() || is_container(system, folder))
            return std::nullopt;
        std::set<std::string> names;
        for (const auto& name : names_in(*system.drives, folder))
            names.insert(to_lower(name));
        if (has_game_files(names, stem))
            return PcPath(folder);
    }
    return std::nullopt;
}

std::optional<std::uint32_t> steam_app_id(const Drives& drives, std::string_view exe_path,
                                          std::string_view folder)
{
    // The file beside the program wins. The one in the game's folder is read only if the first
    // can't be, not if it holds something other than a number.
    auto text = read_small_text(drives, join(parent_folder(exe_path), "steam_appid.txt"));
    if (!text)
        text = read_small_text(drives, join(folder, "steam_appid.txt"));
    auto id = whole_number<std::uint32_t>(text.value_or(""));
    // An empty optional compares as less than 0, so both a missing number and 0 give none.
    return id > 0u ? id : std::nullopt;
}

// An archive for one system may hold nothing but "linux", and in it a "game".
bool tells_no_game(std::string_view name)
{
    // The empty string is listed so that names of which tidying left nothing are passed over too.
    constexpr std::array<std::string_view, 6> others = {"", "linux", "linux32", "linux64", "game", "runner"};
    auto lower = to_lower(name);
    return holds(others, lower) || holds(build_folders, lower);
}

// A folder for one version lies in the game's own: "Otter Bay/1.0.4".
std::string_view named_folder(const Platform& system, std::string_view folder)
{
    auto is_version = [](std::string_view name) {
        return name.find_first_of("0123456789vV") == 0 && tidy_program_name(name).empty();
    };
    // Never climbs into a folder that may be a container, so the name of a shared folder isn't
    // taken for the game's.
    while (is_version(file_name(folder)) && !may_be_container(system, parent_folder(folder)))
        folder = parent_folder(folder);
    return folder;
}

// Keeps the raw folder name when tidying leaves nothing, so a folder "1.0.4" still gives some
// name.
std::string name_or_version(std::string_view folder)
{
    auto name = tidy_program_name(file_name(folder));
    return name.empty() ? std::string(file_name(folder)) : name;
}

std::string game_name(const Platform& system, std::string_view exe_path, std::string_view folder)
{
    // The product name comes first, unless it is shorter than two bytes or names the engine:
    // "Unity Player" is skipped because it starts with "unity ".
    if (auto product = system.program_file->product_name(exe_path)) {
        auto name = tidy_program_name(*product);
        auto lower = to_lower(name);
        bool names_the_engine =
            holds(engine_names, lower) || (lower.size() > 5 && lower.starts_with("unity "));
        if (name.size() >= 2 && !names_the_engine)
            return title_case_if_lower(name);
    }
    auto named = named_folder(system, folder);
    auto above = parent_folder(named);
    above = may_be_container(system, above) ? "" : named_folder(system, above);
    // In order of preference. With "Otter Bay/linux64/game", both "linux64" and "game" tell
    // nothing, so the folder above gives "Otter Bay". The last two entries settle for a version
    // number.
    std::string names[] = {tidy_program_name(file_name(named)), tidy_program_name(file_stem(exe_path)),
                           tidy_program_name(file_name(above)), name_or_version(folder),
                           name_or_version(above)};
    auto name = std::ranges::find_if_not(names, tells_no_game);
    // If no entry tells anything, the first is used. It may be empty, and look_at then drops the
    // program.
    return title_case_if_lower(name == std::end(names) ? names[0] : *name);
}

}

std::optional<PcPath> game_folder(const Platform& system, std::string_view exe_path)
{
    auto found = folder_above_binaries(system, exe_path);
    if (!found)
        found = folder_with_game_files(system, exe_path);
    if (!found)
        return std::nullopt;
    // A view into found, as are the parents taken from it, so found has to outlive the loop.
    std::string_view folder = *found;
    // Marks found in Otter\bin\x64 lead up to Otter. A build folder directly inside a container
    // stays as it is.
    while (holds(build_folders, to_lower(file_name(folder))) && !is_container(system, parent_folder(folder)))
        folder = parent_folder(folder);
    if (is_container(system, folder))
        return std::nullopt;
    return PcPath(folder);
}

// With the process at 0, the next look with a real process id starts a new run. Played time and
// verdicts stay.
void OutsideGames::end_runs()
{
    for (auto& [path, candidate] : candidates_)
        candidate.process = 0;
}

std::optional<OutsideGame> OutsideGames::look_at(std::string_view exe_path, ProcessId process,
                                                 std::int64_t now, std::int64_t delta, bool user_is_there)
{
    // Keeps the map from growing without end. Clearing also forgets counts and verdicts, so
    // programs still running start again from zero. It must happen before the reference below is
    // taken.
    if (candidates_.size() > most_candidates)
        candidates_.clear();
    auto normalized = normalize_dir(exe_path);
    auto& candidate = candidates_[normalized];
    if (candidate.decided)
        return std::nullopt;
    // Stores the new process id and compares the old one. A new run resets its start and active
    // time, but played_secs goes on.
    if (std::exchange(candidate.process, process) != process) {
        candidate.first_seen = now;
        candidate.active_secs = 0;
    }
    if (user_is_there) {
        candidate.active_secs += delta;
        candidate.played_secs += delta;
    }
    // After runs of 100 and 80 seconds the total is 180 and the program is examined, while
    // active_secs holds only the 80 of the current run.
    if (candidate.played_secs < enough_play)
        return std::nullopt;

    // Whatever comes out of this, it is not looked at again.
    candidate.decided = true;
    auto program = to_lower(file_name(exe_path));
    // These tests need only the path, so they come before those that read folders.
    if (is_system_place(normalized) || program.empty() || is_never_game(program))
        return std::nullopt;
    auto folder = game_folder(system_, exe_path);
    if (!folder)
        return std::nullopt;
    auto name = game_name(system_, exe_path, *folder);
    if (name.empty())
        return std::nullopt;
    // first_seen and active_secs describe the current run, not the earlier ones that helped reach
    // the threshold.
    return OutsideGame{.folder = *folder,
                       .name = std::move(name),
                       .steam_app_id = steam_app_id(*system_.drives, exe_path, *folder),
                       .exe_path = PcPath(exe_path),
                       .first_seen = candidate.first_seen,
                       .last_seen = now,
                       .active_secs = candidate.active_secs};
}

}
