/*
 * Reads which builds the shop installed, finds their folders, offers them to the library as games
 * and starts them. The state is read from its file at each call and not kept. A start first makes
 * sure that the game's disk is there, then that no link leads out of the folder, then that no
 * administrator rights are wanted; a failed step ends it with a text for the user.
 */
#include "library/play/shop_build.h"

#include <algorithm>

#include <sys/stat.h>

#include "base/files.h"
#include "base/folder.h"
#include "base/text.h"
#include "library/launchers/scan.h"
#include "platform/drives.h"
#include "platform/pc_path.h"
#include "platform/processes.h"
#include "platform/program_file.h"

namespace pexlo {

namespace {

// True when nothing on the way from the folder to the file leads out of the folder. The folder itself may be
// a link: people keep their games on other disks.
bool stays_inside(const Platform& system, const PcPath& folder, std::string_view path)
{
    // place grows by one part at a time, so that every folder on the way is checked and not just
    // the file at its end: for "bin/x/game.exe" these are "bin", "x" in it and then the file.
    auto place = folder, way = join("", path);
    return std::ranges::all_of(split(way, '\\'), [&](std::string_view part) {
        if (part.empty())
            return true;
        place = join(place, part);
        auto native = system.drives->to_native(place);
        std::error_code error;
        // A part that does not exist is no link and passes; that a file is missing comes out at
        // the start, which has its own message for it.
        return native && part != ".." && !std::filesystem::is_symlink(*native, error);
    });
}

}

bool is_shop_app_id(std::string_view text)
{
    auto allowed = [](char c) { return is_ascii_alphanumeric(c) || c == '.' || c == '_' || c == '-'; };
    // The rule about the first character also keeps out "." and "..", which are folders and not
    // names.
    return !text.empty() && text.size() <= 64 && text.front() != '.' && std::ranges::all_of(text, allowed);
}

Path shop_state_file(const Path& data_folder)
{
    return data_folder / "store" / "state.json";
}

ShopState read_shop_state(const Path& data_folder)
{
    return from_json<ShopState>(read_file(shop_state_file(data_folder)).value_or("")).value_or(ShopState());
}

std::uint64_t number_of(const Path& folder)
{
    struct stat facts;
    return stat(folder.c_str(), &facts) == 0 ? facts.st_ino : 0;
}

bool is_disk_away(const Path& game, std::uint64_t holder)
{
    auto number = number_of(game.parent_path());
    // With a holder of 50: a parent that is gone gives 0, so the disk is away. A parent numbered
    // 50 means that the game was deleted. A parent numbered 2 means an absent disk when it is
    // empty, and a deleted game when something lies in it.
    return number == 0 || (number != holder && folder_entries(game.parent_path()).empty());
}

std::unexpected<Error> disk_is_away()
{
    return said("The disk for this game is not there.");
}

Result<Path> folder_of(const Platform& system, const InstalledBuild& build)
{
    auto native = system.drives->to_native(build.path);
    if (!native)
        return disk_is_away();
    std::error_code missing;
    if (auto real = std::filesystem::canonical(*native, missing); !missing)
        return real;
    // canonical fails for a link whose target is gone, though the link is still there: the game
    // was moved to a disk that is now absent.
    if (entry_at(*native) || is_disk_away(*native, build.holder))
        return disk_is_away();
    // Nothing lies here any more, so a caller must not take a result for a folder that exists.
    return *native;
}

std::vector<ScannedGame> shop_installed_games(const Platform& system, const Path& data_folder)
{
    std::vector<ScannedGame> games;
    auto state = read_shop_state(data_folder);
    // exe is a path within the build: "bin/Game.exe" gives "game.exe". Without a "/" the whole
    // text stays, as npos + 1 is 0.
    for (const auto& [app, build] : state.installed)
        if (auto folder = real_folder(*system.drives, build.path))
            games.push_back({.external_id = "pexlo-store-" + app,
                             .name = build.title,
                             .install_dir = *folder,
                             .exe_names = {to_lower(build.exe.substr(build.exe.rfind('/') + 1))},
                             .source = GameSource::Manual});
    return games;
}

Result<> start_installed_build(const Platform& system, const InstalledBuild& build)
{
    TRY(folder_of(system, build));
    // An empty workdir has no parts to check and passes; the program's own folder is used for it
    // below.
    if (!stays_inside(system, build.path, build.exe) || !stays_inside(system, build.path, build.workdir))
        return said("Something in the game's folder points somewhere else, so Pexlo did not start it.");
    auto program = join(build.path, build.exe);
    if (system.program_file->wants_administrator(program))
        return said("This game asks for administrator rights, which Pexlo does not give a game.");

    auto folder = build.workdir.empty() ? PcPath(parent_folder(program)) : join(build.path, build.workdir);
    auto started = system.processes->start(program, build.args, folder);
    // An error that is already worded for the user goes on unchanged; the others get their words
    // below.
    if (started || started.error().kind() == Error::Kind::Said)
        return started;
    if (started.error().message() == "missing")
        return said("A file of the game is missing. Repair it from the Store page.");
    return said("The system could not start that game.");
}

}
