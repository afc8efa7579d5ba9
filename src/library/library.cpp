#include "library/library.h"

#include <algorithm>
#include <ranges>

#include "base/log.h"
#include "base/text.h"
#include "base/time.h"
#include "core/app_state.h"
#include "library/commands.h"
#include "library/containers.h"
#include "library/game_names.h"
#include "library/launchers/known_launchers.h"
#include "library/launchers/scan.h"
#include "library/launchers/steam.h"
#include "library/outside_games.h"
#include "library/play/game_program.h"
#include "library/play/play.h"
#include "library/tracker_loop.h"
#include "platform/drives.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// A second click on Play, also while the tracker has not yet seen the game that the first one started.
constexpr Milliseconds same_click = Seconds(4);

}

void Library::rescan()
{
    scan_launchers();
    core_.emit(events::library_changed);
}

void Library::scan_launchers()
{
    std::scoped_lock scan(scanning_);
    auto installed = scan_installed_games(core_.system);
    std::ranges::move(shop_installed_games(core_.system, core_.data_folder), std::back_inserter(installed));
    auto owned = steam_owned_games(core_.system);
    auto now = core_.clock->unix_seconds();
    std::set<std::string, std::less<>> listed;
    for (const auto& game : installed)
        listed.insert(game.key());
    std::map<PcPath, PcPath> named_now; // read before the locks, for a disk may take its time
    for (const auto& game : core_.store->outside_games().value_or(std::vector<ScannedGame>()))
        named_now.try_emplace(game.install_dir, as_named_now(game.install_dir));
    {
        std::scoped_lock lock(changing_list_);
        auto games = without_ignored(std::move(installed));
        auto of_launchers = std::ssize(games);
        // Also those on a drive that is not there right now: it may be back before the next scan.
        for (auto& game : core_.store->outside_games().value_or(std::vector<ScannedGame>()))
            games.push_back(std::move(game));
        if (auto stored = core_.store->replace_installed(games, now); !stored)
            log_warning("The installed games were not stored: {}", stored.error().message());
        // The store keeps the folder as it was given: a disk's letter may go again.
        for (auto& game : games | std::views::drop(of_launchers))
            if (auto named = named_now.find(game.install_dir); named != named_now.end())
                game.install_dir = named->second;
        tracker_.lock()->set_library(std::move(games));
        listed_.set(std::move(listed));
    }
    if (!owned.empty())
        if (auto stored = core_.store->add_owned(owned, now); !stored)
            log_warning("The owned games were not stored: {}", stored.error().message());
    games_scanned.emit();
}

SharedGame Library::game(std::string_view key)
{
    return tracker_.lock()->game(key);
}

SharedGame Library::game_of(ProcessId process)
{
    return tracker_.lock()->game_of(process);
}

bool Library::launcher_lists(std::string_view key)
{
    return listed_.lock()->contains(key);
}

PcPath Library::as_named_now(const PcPath& stored_folder) const
{
    return real_folder(*core_.system.drives, stored_folder).value_or(stored_folder);
}

// Without what the user said is no game.
std::vector<ScannedGame> Library::without_ignored(std::vector<ScannedGame> games) const
{
    auto ignored = core_.store->ignored_keys().value_or(std::vector<std::string>());
    std::set<std::string> none(ignored.begin(), ignored.end());
    if (!none.empty())
        std::erase_if(games, [&](const ScannedGame& game) { return none.contains(game.key()); });
    return games;
}

Result<bool> Library::add_outside_game(const ScannedGame& game)
{
    return core_.store->add_outside_game(game, core_.clock->unix_seconds());
}

// Perhaps under the name by which a launcher lists it, whose folder may lie further up. What was found or
// picked by hand is known by its program's folder, too, and may have other games around it.
bool Library::is_ignored(const OutsideGame& found) const
{
    auto place = normalize_dir(found.folder), beside = normalize_dir(parent_folder(found.exe_path));
    auto folders = core_.store->ignored_folders().value_or(std::vector<IgnoredFolder>());
    return std::ranges::any_of(folders, [&](const IgnoredFolder& ignored) {
        auto folder = as_named_now(ignored.folder);
        auto around = normalize_dir(folder);
        // In Downloads and the like, other programs lie beside it. Which of them a script starts nobody
        // knows.
        bool is_its_own = ignored.of_launcher || !ignored.program ||
                          !is_container(core_.system, found.folder) ||
                          file_extension(*ignored.program) == "sh" ||
                          to_lower(file_name(found.exe_path)) == *ignored.program;
        if (is_its_own && (place == around || beside == around))
            return true;
        if (ignored.of_launcher)
            return place.starts_with(around) && !is_container(core_.system, folder);
        // Some engines lay a small program beside a folder of the same name, which holds the game.
        return ignored.program &&
               beside.starts_with(normalize_dir(join(folder, file_stem(*ignored.program))));
    });
}

bool Library::is_removed(ProcessId process) const
{
    auto path = core_.system.processes->image_path(process);
    if (!path)
        return false;
    auto folder = game_folder(core_.system, *path);
    return is_ignored({.folder = folder.value_or(PcPath(parent_folder(*path))), .exe_path = *path});
}

void Library::add_found_game(const OutsideGame& found, int account)
{
    // A launcher may have installed it since the last scan.
    scan_launchers();
    bool ignored = is_ignored(found); // asks the disk, and so outside the lock
    if (!write_for(account, [&] { return add_to_list(found, ignored); }).value_or(false))
        return;
    core_.emit(events::library_changed);
    games_added.emit();
}

Result<bool> Library::add_to_list(const OutsideGame& found, bool ignored)
{
    auto add = [&](ScannedGame game) {
        tracker_.lock()->add_game(std::move(game), found.first_seen, found.active_secs, found.last_seen);
        return true;
    };
    if (auto listed = tracker_.lock()->game_of_program(found.exe_path))
        return add(*listed);
    if (ignored)
        return false;

    ScannedGame game;
    game.source = found.steam_app_id ? GameSource::Steam : GameSource::Manual;
    game.external_id = found.steam_app_id ? std::to_string(*found.steam_app_id) : slugify(found.name);
    if (game.external_id.empty())
        return false;
    game.name = found.name;
    // What lies directly in the home is known by its program, which engines put further down.
    game.install_dir =
        may_be_container(core_.system, found.folder) ? PcPath(parent_folder(found.exe_path)) : found.folder;
    game.exe_names = {to_lower(file_name(found.exe_path))};
    return TRY(add_outside_game(game)) && add(std::move(game));
}

Result<> Library::forget_game(std::string_view key)
{
    {
        std::scoped_lock lock(changing_list_);
        TRY(core_.store->ignore_game(key));
        tracker_.lock()->remove_game(key);
    }
    if (core_.app->playing.copy())
        show_ended(key);
    else
        core_.app->playing_changed.emit(); // it may talk before it is noticed
    refresh_pending_uploads();
    core_.emit(events::library_changed);
    core_.emit(events::app_changed);
    return {};
}

std::vector<ProcessId> Library::running_processes(std::string_view key)
{
    return tracker_.lock()->processes_now(key);
}

bool Library::in_a_game()
{
    return tracker_.lock()->in_a_game(core_.clock->unix_seconds());
}

bool Library::ask_to_start(std::string_view key)
{
    auto now = core_.clock->uptime();
    auto starts = asked_to_start_.lock();
    auto [asked, is_first] = starts->try_emplace(std::string(key), now);
    if (!is_first && now - asked->second < same_click)
        return false;
    asked->second = now;
    return true;
}

void Library::forget_start(std::string_view key)
{
    asked_to_start_.lock()->erase(std::string(key));
}

void Library::expect_end(std::string_view key)
{
    tracker_.lock()->expect_end(key);
}

void Library::detect_other_games(bool on)
{
    tracker_.lock()->set_detect_outside(on);
}

void Library::set_being_installed(std::string app)
{
    being_installed_.set(std::move(app));
}

bool Library::is_being_installed(std::string_view app)
{
    return *being_installed_.lock() == app;
}

void Library::record_played()
{
    auto played = tracker_.lock()->take_played();
    for (const auto& session : played)
        if (auto recorded = core_.store->record_session(session); !recorded)
            log_warning("A session of {} was not recorded: {}", session.game->key(),
                        recorded.error().message());
    refresh_pending_uploads();
}

void Library::forget_account(SignOut who)
{
    {
        // A scan would write the account's own games back.
        std::scoped_lock lock(changing_list_);
        if (auto wiped = core_.store->wipe_account_data(who); !wiped)
            log_warning("The account's history was not deleted: {}", wiped.error().message());
        tracker_.lock()->begin_anew(core_.clock->unix_seconds());
        ++account_; // at last: what the tracker sees until then is still the old one's
    }
    if (auto playing = core_.app->playing.copy())
        show_ended(playing->key);
    refresh_pending_uploads();
}

void Library::show_started(const GameStarted& started)
{
    {
        std::scoped_lock lock(showing_);
        // The user may just have said that it is no game.
        if (!tracker_.lock()->game(started.game->key()))
            return;
        show(started);
    }
    core_.app->playing_changed.emit();
}

void Library::show_ended(std::string_view key)
{
    {
        std::scoped_lock lock(showing_);
        auto playing = core_.app->playing.copy();
        if (!playing || playing->key != key)
            return;
        auto current = tracker_.lock()->current_game();
        show(current);
    }
    core_.app->playing_changed.emit();
}

void Library::show(const std::optional<GameStarted>& current)
{
    std::optional<NowPlaying> playing;
    if (current) {
        const auto& game = *current->game;
        playing = {game.key(), game.name, game.source, unix_to_rfc3339_utc(current->started_at),
                   cached_exe_icon(core_.system, game)};
    }
    core_.app->playing.set(std::move(playing));
}

void Library::refresh_pending_uploads()
{
    auto pending = core_.store->pending_session_count();
    core_.app->sync.lock()->pending = pending;
}

std::vector<Path> steam_folders(const Platform& system)
{
    std::vector<Path> folders;
    for (const auto& place : steam_install_dirs(system))
        if (auto folder = system.drives->to_native(place)) {
            auto is_it = [&](const Path& other) {
                std::error_code unknown;
                return std::filesystem::equivalent(*folder, other, unknown);
            };
            if (std::ranges::none_of(folders, is_it)) // links lead to it, too
                folders.push_back(*std::move(folder));
        }
    return folders;
}

void make_library(Core& core)
{
    core.library = std::make_shared<Library>(core);
    core.signed_out.listen([&core](SignOut who) { core.library->forget_account(who); });
    core.app->settings_changed.listen([&core](const Settings& before, const Settings& now) {
        if (now.detectOtherGames != before.detectOtherGames)
            core.library->detect_other_games(now.detectOtherGames);
    });
    core.windows->happened.listen([&core](const WindowEvent& event) {
        if (event.kind == WindowEvent::Kind::Destroyed && event.label == epic_window)
            core.library->epic.sign_in_window_closed();
    });
}

void begin_library(Core& core)
{
    core.run([&core] { TrackerLoop(core).run(); });
}

void add_library_commands(Commands& commands)
{
    add_local_commands(commands);
    add_play_commands(commands);
    add_launcher_commands(commands);
    add_service_commands(commands);
    add_taste_commands(commands);
    add_epic_commands(commands);
}

}
