/*
 * Carries out the user's wish to start or stop a game. A start takes one of three ways: a shop
 * build is checked against the state on disk and run directly, a launcher's game goes through its
 * address, and the rest start by the program found in their folder. The library stands between: it
 * knows what runs, and holds back a second start that follows too soon. Refusals come back as
 * sentences for the user.
 */
#include "library/play/play.h"

#include <algorithm>

#include "base/argument.h"
#include "library/library.h"
#include "library/play/game_program.h"
#include "library/play/launcher_request.h"
#include "library/play/shop_build.h"
#include "platform/desktop.h"
#include "store/store.h"

namespace pexlo {

namespace {

Result<> start_program(Core& core, const ScannedGame& game)
{
    auto program = find_game_exe(core.system, game);
    if (!program)
        return said("Pexlo cannot tell which file starts that game. Start it the way you used to - Pexlo "
                    "counts it from "
                    "there.");
    auto started = core.system.processes->start(*program, {});
    // An error of kind Said already has words for the user and is passed on; others are replaced
    // by a general sentence.
    if (!started && started.error().kind() != Error::Kind::Said)
        return said("The system could not start that game.");
    return started;
}

Result<> start_game(Core& core, const ScannedGame& game)
{
    // What no launcher lists has its own program only, even when it bears a launcher's number.
    auto stored = core.store->game(game.key());
    // If the store cannot be read, the game counts as not found outside, and the launcher is
    // tried.
    bool found_outside =
        stored && *stored && (*stored)->found_outside && !core.library->launcher_lists(game.key());
    auto uri = found_outside ? std::nullopt : launcher_uri(game.source, game.external_id);
    if (!uri)
        return start_program(core, game);
    if (!open_launcher_uri(core.system, *uri))
        return said("The system could not start the launcher.");
    return {};
}

Result<InstalledBuild> playable_build(Core& core, const std::string& app)
{
    if (!is_shop_app_id(app))
        return rejected(400);
    if (core.library->is_being_installed(app))
        return said("This game is being installed. Let it finish first.");
    // Goes out before the state is read, thus also for a game that then turns out not to be
    // installed.
    core.library->build_wanted.emit(app);
    auto state = read_shop_state(core.data_folder);
    auto build = state.installed.find(app);
    if (build == state.installed.end())
        return said("That game is not installed.");
    // The build is judged by the hash of its manifest, so only the withdrawn version is refused
    // and another one of the same game still starts.
    if (std::ranges::count(state.revoked[app], build->second.manifest_sha256) > 0)
        return said("The studio or Pexlo withdrew this version of the game, so Pexlo did not start it. "
                    "Install the current version to play.");
    return build->second;
}

Result<> play_game(Core& core, std::string key)
{
    return launch_game(core, key);
}

Result<> stop_game_command(Core& core, std::string key, std::optional<bool> force)
{
    return stop_game(core, key, force.value_or(false));
}

}

Result<> launch_game(Core& core, std::string_view key)
{
    TRY(check_arg_length(key));
    // Filled for shop games only; from here on it decides which way the start takes.
    std::optional<InstalledBuild> build;
    if (key.starts_with(shop_game_prefix))
        build = TRY(playable_build(core, std::string(key.substr(shop_game_prefix.size()))));
    auto game = core.library->game(key);
    // A shop build is enough without an entry in the library. Past this line at least one of the
    // two is there, which makes `*game` below valid whenever `build` is empty.
    if (!game && !build)
        return said("Pexlo does not know where that game is installed.");
    if (!core.library->running_processes(key).empty())
        return said("It is running already.");

    // A start was asked for just before, as by a double click. The answer is success, since that
    // first start is under way.
    if (!core.library->ask_to_start(key))
        return {};
    auto started = build ? start_installed_build(core.system, *build) : start_game(core, *game);
    // Otherwise the failed try would hold back the next one, and the user would be told of success
    // with nothing started.
    if (!started)
        core.library->forget_start(key);
    return started;
}

Result<> stop_game(Core& core, std::string_view key, bool force)
{
    TRY(check_arg_length(key));
    auto processes = core.library->running_processes(key);
    if (processes.empty())
        return said("That game is not running.");
    core.library->expect_end(key);
    // Without force the windows are asked first, and the processes only if no window was reached.
    // That is a request: success here does not mean that the game has ended.
    if (force)
        for (auto process : processes)
            core.system.processes->end(process);
    else if (core.system.desktop->windows_of(processes, true) == 0) // Not every window can be seen from here.
        for (auto process : processes)
            core.system.processes->ask_to_end(process);
    return {};
}

void add_play_commands(Commands& commands)
{
    commands.add("play_game", play_game);
    commands.add("stop_game", stop_game_command);
}

}
