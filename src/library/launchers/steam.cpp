/*
 * Finds Steam's folder and reads three things from it: the manifests of installed games in all
 * library folders, the play times in the users' local configs, and the names and types of played
 * games in the app info. steam_install_dirs puts the possible folders in order, and the readers
 * use only the first. The parsed play times and app info are kept in memory for all callers until
 * the file behind them changes. Tools are kept out of both lists of games.
 */
#include "library/launchers/steam.h"

#include <algorithm>
#include <set>

#include "base/guarded.h"
#include "base/text.h"
#include "library/launchers/readers.h"
#include "library/launchers/steam_appinfo.h"
#include "library/launchers/vdf.h"
#include "platform/folders.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

// In bytes these are 16, 64 and 256 MiB.
constexpr std::size_t largest_manifest = 16u << 20, largest_config = 64u << 20, largest_appinfo = 256u << 20;
// That makes 52,560,000 minutes, and plays_in cuts larger numbers down to it.
constexpr std::int64_t most_minutes = 100LL * 365 * 24 * 60; // more than that is no play time
constexpr std::uint32_t fully_installed = 4;                 // among an app's state flags

// Apps left out whatever they are called; is_steam_tool knows further ones by the start of their
// names.
constexpr std::uint32_t tools[] = {228980, 250820, 1070560, 1391110, 1493710, 1628350, 2180100,
                                   431960, 629520, 1905180, 993090,  431730,  365670,  280680};

// Steam for Linux writes paths of its own kind.
PcPath pc_path(const Platform& system, std::string_view written)
{
    // A path that no drive leads to comes back empty.
    if (written.starts_with('/'))
        return system.drives->to_windows(written).value_or("");
    return PcPath(written);
}

// The paths in Steam's list of its library folders. From a damaged list each line counts that still holds
// one, or the games of all other folders would be gone with it.
std::vector<std::string> listed_libraries(std::string_view list)
{
    std::vector<std::string> paths;
    auto add = [&](const VdfValue* library) {
        if (auto path = text_entry(library, "path"))
            paths.emplace_back(*path);
    };
    if (auto whole = parse_vdf(list)) {
        if (const auto* libraries = find_entry(&*whole, "libraryfolders"))
            for (const auto& [key, library] : libraries->entries)
                add(&library);
    } else {
        // A line such as "path" "D:\\One" is a whole text to the parser, so its result stands in
        // for the library. Lines without a path add nothing.
        for (auto line : split(list, '\n'))
            if (auto pair = parse_vdf(line))
                add(&*pair);
    }
    return paths;
}

std::vector<PcPath> library_folders(const Platform& system, const PcPath& steam)
{
    // Steam's own folder comes first and stays even when the list cannot be read. Folders are
    // compared by normalize_dir, so one that the list names again is not read twice.
    std::vector<PcPath> folders = {steam};
    std::set<std::string> known = {normalize_dir(steam)};
    auto list = read_file(*system.drives, join(steam, "steamapps\\libraryfolders.vdf"), largest_manifest);
    for (const auto& path : listed_libraries(list.value_or("")))
        if (auto folder = pc_path(system, path); known.insert(normalize_dir(folder)).second)
            folders.push_back(std::move(folder));
    return folders;
}

bool is_manifest(std::string_view name)
{
    return name.starts_with("appmanifest_") && name.ends_with(".acf");
}

std::optional<ScannedGame> read_manifest(std::string_view text, const PcPath& game_folders)
{
    auto manifest = parse_vdf(text);
    const auto* state = manifest ? find_entry(&*manifest, "AppState") : nullptr;
    auto id = number_entry<std::uint32_t>(state, "appid");
    auto name = trim(text_entry(state, "name").value_or(""));
    auto folder = trim(text_entry(state, "installdir").value_or(""));
    // Without flags a game counts as not installed. Only the bit 4 is asked for, whatever else is
    // set: 6 passes, 1026 does not.
    auto flags = number_entry<std::uint32_t>(state, "StateFlags").value_or(0);
    if (!id || name.empty() || folder.empty() || !(flags & fully_installed) || is_steam_tool(*id, name))
        return std::nullopt;
    auto external_id = std::to_string(*id);
    return ScannedGame{external_id,
                       display_name_for(GameSource::Steam, external_id, name),
                       join(game_folders, folder),
                       {},
                       GameSource::Steam};
}

using Plays = std::map<std::string, SteamPlay>;

Plays plays_in(const VdfValue& config)
{
    const auto* apps = &config;
    // Each section is looked for in the one before it. A missing one is noticed only by the check
    // after the loop.
    for (std::string_view section : {"UserLocalConfigStore", "Software", "Valve", "Steam", "apps"})
        apps = find_entry(apps, section);
    Plays plays;
    if (!apps)
        return plays;
    for (const auto& [id, app] : apps->entries) {
        auto minutes = number_entry<std::int64_t>(&app, "Playtime").value_or(0);
        // A negative number becomes 0 minutes.
        SteamPlay play{std::clamp<std::int64_t>(minutes, 0, most_minutes),
                       number_entry<std::int64_t>(&app, "LastPlayed")};
        // Zero or less is no point in time. An app left with neither minutes nor a time does not
        // count as played.
        if (play.last_played.value_or(0) <= 0)
            play.last_played.reset();
        if (play.minutes > 0 || play.last_played)
            plays.insert_or_assign(std::string(trim(id)), play);
    }
    return plays;
}

// One state of a file. Steam's are large, asked for often and seldom written.
struct FileState {
    Path file;
    std::filesystem::file_time_type changed;
    std::uintmax_t size = 0;

    // Path, time and size all have to match before a remembered result is used again.
    bool operator==(const FileState&) const = default;
};

std::optional<FileState> state_of(const Platform& system, const PcPath& path)
{
    auto file = system.drives->to_native(path);
    if (!file)
        return std::nullopt;
    // Each call has an error code of its own, since success in the second would clear the error of
    // the first.
    std::error_code untimed, unsized;
    FileState state{*file, std::filesystem::last_write_time(*file, untimed),
                    std::filesystem::file_size(*file, unsized)};
    return untimed || unsized ? std::nullopt : std::optional(std::move(state));
}

Plays read_plays(const Platform& system, const PcPath& path)
{
    // Lives as long as the program and holds the last result of each file.
    static Guarded<std::map<Path, std::pair<FileState, Plays>>> known;
    auto state = state_of(system, path);
    if (!state)
        return {};
    {
        // The lock covers only the lookup, so a long parse does not hold up other callers. Two of
        // them may parse the same file at once, and the later result then replaces the other.
        auto files = known.lock();
        if (auto file = files->find(state->file); file != files->end() && file->second.first == *state)
            return file->second.second;
    }
    // The state was taken before this read. If the file is written in between, the state kept is
    // the older one, and the next call reads again.
    auto config = parse_vdf(read_file(state->file, largest_config).value_or(""));
    auto plays = config ? plays_in(*config) : Plays();
    // A file that does not parse is remembered with no plays, so it is not tried again until it
    // changes.
    known.lock()->insert_or_assign(state->file, std::pair(*state, plays));
    return plays;
}

std::optional<PcPath> steam_in_use(const Platform& system)
{
    auto places = steam_install_dirs(system);
    return places.empty() ? std::nullopt : std::optional(places.front());
}

using Apps = std::map<std::uint32_t, AppInfoEntry>;

// Unlike read_plays this keeps a single result, which another state of the file or another set of
// ids replaces.
Apps read_apps(const Platform& system, const PcPath& path, const std::set<std::uint32_t>& wanted)
{
    struct Known {
        FileState state;
        std::set<std::uint32_t> wanted;
        Apps apps;
    };
    static Guarded<std::optional<Known>> known;
    auto state = state_of(system, path);
    if (!state)
        return {};
    // The lock belongs to this statement and is gone before the file is read and the new result is
    // set.
    if (auto before = known.lock(); *before && (*before)->state == *state && (*before)->wanted == wanted)
        return (*before)->apps;
    auto apps = read_appinfo(read_file(*system.drives, path, largest_appinfo).value_or(""), wanted);
    known.set(Known{*state, wanted, apps});
    return apps;
}

}

std::vector<PcPath> steam_install_dirs(const Platform& system)
{
    std::vector<PcPath> places;
    // The order in which places are added matters, since it decides between those that the sort
    // finds equal.
    if (auto path = system.registry->text(Registry::Root::CurrentUser, "Software\\Valve\\Steam", "SteamPath"))
        places.push_back(pc_path(system, *path));
    places.push_back("C:\\Program Files (x86)\\Steam");
    places.push_back("C:\\Program Files\\Steam");
    for (const auto* native :
         {".local/share/Steam", ".steam/steam", ".var/app/com.valvesoftware.Steam/.local/share/Steam",
          "snap/steam/common/.local/share/Steam"})
        places.push_back(system.drives->to_windows(system.folders->home() / native).value_or(""));
    std::erase_if(places, [&](const auto& place) { return !is_folder(*system.drives, place); });
    auto last_run = [&](const PcPath& place) {
        auto config = state_of(system, join(place, "config\\config.vdf"));
        // The first part weighs more: a place with a steamapps folder goes before one without,
        // however recent that is. Among equals the later config.vdf wins, and a place without one
        // comes last.
        return std::pair(is_folder(*system.drives, join(place, "steamapps")),
                         config ? config->changed : std::filesystem::file_time_type::min());
    };
    // Greater puts true before false and new before old.
    std::ranges::stable_sort(places, std::greater(), last_run);
    return places;
}

bool steam_present(const Platform& system)
{
    return !steam_install_dirs(system).empty();
}

bool is_steam_tool(std::uint32_t app_id, std::string_view name)
{
    // The names are compared by their start and exact case. The space after Proton matters, or
    // longer words that begin the same would be left out too.
    return std::ranges::find(tools, app_id) != std::end(tools) || name.starts_with("Steamworks Common") ||
           name.starts_with("Steam Linux Runtime") || name.starts_with("Proton ") ||
           name.starts_with("Steam Controller Configs");
}

std::vector<ScannedGame> scan_steam(const Platform& system)
{
    std::vector<ScannedGame> games;
    auto steam = steam_in_use(system);
    for (const auto& library : steam ? library_folders(system, *steam) : std::vector<PcPath>()) {
        auto steamapps = join(library, "steamapps"), game_folders = join(steamapps, "common");
        // An installdir of Second in the library D:\Games gives D:\Games\steamapps\common\Second.
        // The folder need not exist here; scan_installed_games checks that.
        read_files_in(system, steamapps, is_manifest, largest_manifest, [&](std::string_view text) {
            if (auto game = read_manifest(text, game_folders))
                games.push_back(std::move(*game));
        });
    }
    return games;
}

std::map<std::string, SteamPlay> read_steam_local_config(const Platform& system)
{
    Plays all;
    auto steam = steam_in_use(system);
    if (!steam)
        return all;
    auto users = join(*steam, "userdata");
    for (const auto& user : names_in(*system.drives, users))
        for (const auto& [id, play] :
             read_plays(system, join(join(users, user), "config\\localconfig.vdf"))) {
            // Users of the same Steam are not added up: 50 minutes of one and 80 of another give
            // 80. The minutes and the last time may come from different users.
            auto& most = all[id];
            most.minutes = std::max(most.minutes, play.minutes);
            most.last_played = std::max(most.last_played, play.last_played); // none is less than any time
        }
    return all;
}

// Takes the apps that the local configs show as played and keeps those that the app info calls a
// game or a demo. Whether they are installed is not looked at, so their folder and programs stay
// empty.
std::vector<ScannedGame> steam_owned_games(const Platform& system)
{
    std::vector<ScannedGame> games;
    std::set<std::uint32_t> played;
    for (const auto& [id, play] : read_steam_local_config(system))
        if (auto number = whole_number<std::uint32_t>(id))
            played.insert(*number);
    // With nothing played there is nothing to look up, so the app info is not even opened.
    auto steam = played.empty() ? std::nullopt : steam_in_use(system);
    if (!steam)
        return games;
    for (const auto& [id, app] : read_apps(system, join(*steam, "appcache\\appinfo.vdf"), played)) {
        bool is_game =
            equal_ignoring_ascii_case(app.type, "game") || equal_ignoring_ascii_case(app.type, "demo");
        if (!is_game || is_steam_tool(id, app.name))
            continue;
        auto external_id = std::to_string(id);
        games.push_back({external_id,
                         display_name_for(GameSource::Steam, external_id, app.name),
                         "",
                         {},
                         GameSource::Steam});
    }
    return games;
}

}
