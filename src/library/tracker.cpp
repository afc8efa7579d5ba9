/*
 * Turns repeated looks at the process list into play sessions. A scan finds each process's game,
 * gathers the processes by game, carries on the sessions of what runs, ends the others after a
 * grace time and returns the starts and ends as events. ExeIndex knows the library by program,
 * folder and file name. processes_ remembers what it answered, so a change of the index must be
 * followed by forget_processes, as set_library does. Sessions go by the game's key and outlast a
 * change of the library. The caller gives the time in seconds.
 */
#include "library/tracker.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "library/containers.h"
#include "library/play/programs.h"
#include "platform/desktop.h"

namespace pexlo {

namespace {

// All in seconds.
constexpr std::int64_t longest_pause = 30;    // between two looks; after a longer one the PC slept
constexpr std::int64_t end_grace = 20;        // a game that comes back sooner goes on with its session
constexpr std::int64_t longest_loading = 120; // of a game, until its window shows
constexpr std::int64_t idle_limit = 300;      // without a key or the mouse

// System processes.
constexpr ProcessId first_program = 5;

// A run counts when it was played for a minute; one of more than six hours for a twentieth of its length.
bool counts(std::int64_t elapsed, std::int64_t active_secs)
{
    // Eight hours are 28800 seconds and need 1440 active ones, as 1440 * 20 is 28800; with 1439
    // the run does not count. Up to 21600 seconds a minute of play is enough.
    return active_secs >= 60 && elapsed >= 60 && (elapsed <= 21600 || active_secs * 20 >= elapsed);
}

// A program picked by hand may lie among others, as in Downloads.
bool is_one_program(const ScannedGame& game, const Platform& system)
{
    return game.source == GameSource::Manual && may_be_container(system, game.install_dir);
}

// nullptr stands for an unknown key and also for a name that several games share.
SharedGame found_in(const std::unordered_map<std::string, SharedGame>& games, const std::string& key)
{
    auto found = games.find(key);
    return found == games.end() ? nullptr : found->second;
}

}

ExeIndex::ExeIndex(std::vector<SharedGame> games, const Platform& system) : games_(std::move(games))
{
    for (const auto& game : games_) {
        // Games picked by hand are known by the full path of their programs as well. Where two
        // games claim the same program or folder, the earlier one in the list keeps it.
        if (!game->install_dir.empty() && game->source == GameSource::Manual)
            for (const auto& name : game->exe_names)
                programs_.try_emplace(normalize_dir(join(game->install_dir, name)), game);
        // A picked program in a folder like Downloads gets no entry here; otherwise everything
        // else in that folder would be taken for the game.
        if (!game->install_dir.empty() && !is_one_program(*game, system))
            folders_.try_emplace(normalize_dir(game->install_dir), game);
        // A name that two games share tells nothing, so its entry becomes null. It stays in the
        // table, which keeps a third game with that name from claiming it. The same key twice is
        // no clash.
        for (const auto& name : game->exe_names)
            if (auto [known, is_new] = names_.try_emplace(to_lower(name), game);
                !is_new && known->second && known->second->key() != game->key())
                known->second = nullptr;
    }
}

SharedGame ExeIndex::by_key(std::string_view key) const
{
    auto found = std::ranges::find_if(games_, [&](const SharedGame& game) { return game->key() == key; });
    return found == games_.end() ? nullptr : *found;
}

SharedGame ExeIndex::by_folder(std::string_view path) const
{
    // Goes before the folders, so that a program picked by hand inside another game's folder stays
    // a game of its own.
    if (auto program = by_program(path))
        return program;
    auto rest = normalize_dir(path);
    // "c:\games\x\bin\" is tried first, then "c:\games\x\", then "c:\games\", so the innermost
    // known folder wins. The search for the cut starts before the last character, as that is the
    // separator itself. When no separator is left, rest becomes empty and the loop ends.
    while (!rest.empty()) {
        if (auto game = found_in(folders_, rest))
            return game;
        // Cuts the last part off; its separator stays with the folder.
        auto cut = rest.rfind('\\', rest.size() - 2);
        rest.resize(rest.size() < 2 || cut == rest.npos ? 0 : cut + 1);
    }
    return nullptr;
}

SharedGame ExeIndex::by_program(std::string_view path) const
{
    return programs_.empty() ? nullptr : found_in(programs_, normalize_dir(path));
}

// The name must be in lower case already, as the table's keys are.
SharedGame ExeIndex::by_name(const std::string& exe_name) const
{
    return found_in(names_, exe_name);
}

void Tracker::set_library(std::vector<ScannedGame> games)
{
    // Sessions and events share these objects, so a game that leaves the library can still be read
    // until its session has ended.
    std::vector<SharedGame> shared;
    shared.reserve(games.size());
    for (auto& game : games)
        shared.push_back(std::make_shared<const ScannedGame>(std::move(game)));
    set_library(std::move(shared));
}

void Tracker::set_library(std::vector<SharedGame> games)
{
    index_ = ExeIndex(std::move(games), system_);
    forget_processes();
}

// Each is looked at anew, but for those whose game only their start told: what started them may have ended.
void Tracker::forget_processes()
{
    // hands_on is set only together with a game, so the game can be read here without a check.
    std::erase_if(processes_, [&](const auto& entry) {
        return !entry.second.hands_on || !index_.by_key(entry.second.game->key());
    });
    // Those left have their key in the new index, which the step above made sure of. They now
    // point to the new library's object.
    for (auto& [id, process] : processes_)
        process.game = index_.by_key(process.game->key());
}

void Tracker::add_game(ScannedGame found, std::int64_t started_at, std::int64_t active_secs,
                       std::int64_t last_seen)
{
    auto game = std::make_shared<const ScannedGame>(std::move(found));
    auto games = index_.games();
    // The same key in another folder is added as a further entry, so that programs in both places
    // are found.
    bool known = std::ranges::any_of(games, [&](const SharedGame& other) {
        return other->key() == game->key() && other->install_dir == game->install_dir;
    });
    if (!known)
        games.push_back(game);
    set_library(std::move(games));
    auto [running, is_new] =
        sessions_.try_emplace(game->key(), RunningSession{game, started_at, last_seen, active_secs});
    // A launcher's list brought the game a moment earlier: this is how its session began.
    if (auto& session = running->second; !is_new && session.started_at >= last_seen) {
        // Say the game was seen from 100 to 400 with 250 active seconds, and its session began at
        // 400: it now begins at 100 and has 250 more. A session that began before 400 covers part
        // of that time already and stays as it is, so nothing counts twice.
        session.started_at = started_at;
        session.active_secs += active_secs;
    }
}

void Tracker::remove_game(std::string_view key)
{
    auto games = index_.games();
    std::erase_if(games, [&](const SharedGame& game) { return game->key() == key; });
    set_library(std::move(games));
    // The session is dropped without going through finish_session, so no GameEnded comes for it.
    if (auto session = sessions_.find(key); session != sessions_.end())
        sessions_.erase(session);
}

void Tracker::begin_anew(std::int64_t now)
{
    // Only the account's history knew these.
    auto is_own = [](const SharedGame& game) { return game->source == GameSource::Manual; };
    auto games = index_.games();
    std::erase_if(games, is_own);
    set_library(std::move(games));
    std::erase_if(sessions_, [&](const auto& session) { return is_own(session.second.game); });
    // Sessions of the other games go on, but what was played before now is not counted. confirmed
    // stays set, so no second GameStarted follows.
    for (auto& [key, session] : sessions_) {
        session.started_at = now;
        session.active_secs = 0;
    }
    outside_games_ = OutsideGames(system_);
}

std::vector<PlaySession> Tracker::take_played()
{
    std::vector<PlaySession> played;
    // Hands out what was played so far while the session goes on. One from 100 to 700 with 500
    // active seconds is returned as such and continues from 700 with 0. A session that does not
    // count yet is left untouched and keeps gathering. elapsed is taken before the exchange moves
    // started_at.
    for (auto& [key, session] : sessions_)
        if (auto elapsed = session.last_seen - session.started_at; counts(elapsed, session.active_secs))
            played.push_back({session.game, std::exchange(session.started_at, session.last_seen),
                              session.last_seen, std::min(std::exchange(session.active_secs, 0), elapsed)});
    return played;
}

bool Tracker::restore_session(std::string_view key, std::int64_t started_at, std::int64_t last_seen,
                              std::int64_t active_secs)
{
    auto game = index_.by_key(key);
    if (!game)
        return false;
    RunningSession session{game, started_at, last_seen, active_secs};
    // Its start was seen in an earlier run, so scan asks for three active seconds and not for the
    // wait of a new game. A session that is there already is kept, and the result is still true.
    session.already_running = true;
    sessions_.try_emplace(std::string(key), std::move(session));
    return true;
}

void Tracker::expect_end(std::string_view key)
{
    // Spares the game the grace time: the first scan that finds none of its processes ends the
    // session. While one still runs, nothing ends.
    if (auto session = sessions_.find(key); session != sessions_.end())
        session->second.closing = true;
}

std::vector<TrackerEvent> Tracker::scan(std::int64_t now)
{
    std::vector<TrackerEvent> events;
    auto gap = last_scan_ ? now - *last_scan_ : 0;
    bool fresh = !last_scan_;
    // The clock went back, or the PC slept. Sessions end at the last look, so the hours of sleep
    // are not play. last_scan_ is set here, since without one the gap is 0. The process numbers
    // may belong to others by now, so they are forgotten too.
    if (gap < 0 || gap > longest_pause) {
        while (!sessions_.empty())
            finish_session(sessions_.begin()->first, *last_scan_, events);
        forget_processes();
        outside_games_.end_runs();
        fresh = true;
        gap = 0;
    }
    last_scan_ = now;

    auto processes = system_.processes->list();
    // Must come before the search for an outside game, which reads in processes_ whether the
    // program in front belongs to a known game.
    find_running_games(processes);
    auto in_front = system_.desktop->foreground_process();
    bool user_is_there = system_.desktop->idle_seconds() < idle_limit;

    if (detect_outside_ && in_front)
        if (auto found = detect_outside_game(processes, *in_front, user_is_there, gap, now))
            events.emplace_back(std::move(*found));

    for (const auto& [key, running] : running_) {
        auto [known, is_new] = sessions_.try_emplace(key);
        auto& session = known->second;
        // On a first look, or after a pause, nobody knows how long the game has been running;
        // already_running makes the test below lighter for it.
        if (is_new)
            session = {.game = running.game, .started_at = now, .already_running = fresh};
        session.last_seen = now;
        // Time counts as active while the user is there and the game is in front. The gap before a
        // game's first look is added as well, so active_secs may exceed the session's length; it
        // is capped where a session is handed out.
        if (user_is_there && in_front && is_shown(running, *in_front))
            session.active_secs += gap;
        // A launcher's splash or a crash at the start is not yet play.
        bool long_enough = session.already_running
                               ? session.active_secs >= 3
                               : now - session.started_at >= 8 && session.active_secs >= 4;
        // A session is confirmed once, so it brings one GameStarted. A new game needs 8 seconds of
        // running and 4 active ones, a game that ran before needs 3 active ones.
        if (!session.confirmed && long_enough) {
            session.confirmed = true;
            events.emplace_back(GameStarted{session.game, session.started_at});
        }
    }

    // Gathered first, as finish_session takes entries out of the map that this loop walks. A game
    // last seen at 100 is kept at 115 and ended at 120, with 100 as its end. If it comes back at
    // 115, its session simply goes on.
    std::vector<std::pair<std::string, std::int64_t>> gone;
    for (const auto& [key, session] : sessions_)
        if (!running_.contains(key) && (session.closing || now - session.last_seen >= end_grace))
            gone.emplace_back(key, session.last_seen);
    for (const auto& [key, last_seen] : gone)
        finish_session(key, last_seen, events);
    return events;
}

bool Tracker::is_shown(const RunningGame& running, ProcessId in_front) const
{
    return std::ranges::any_of(running.processes, [&](ProcessId process) {
        return process == in_front || system_.processes->shows(in_front, process);
    });
}

// Every process is classified once; its number and name together tell that it is still the same.
void Tracker::find_running_games(const std::vector<ProcessEntry>& processes)
{
    // Marks the entries met in this look. Those with an older mark belong to processes that have
    // ended and are erased below, before their numbers can be mistaken for new ones.
    ++scans_;
    running_.clear();
    for (const auto& process : processes) {
        auto [known, is_new] = processes_.try_emplace(process.pid);
        auto& entry = known->second;
        // The same number with another name is a new process. Otherwise the earlier answer stands,
        // and no path has to be asked for.
        if (is_new || entry.name != process.name)
            entry = classify(process);
        entry.seen_in_scan = scans_;
        if (!entry.game)
            continue;
        auto& running = running_[entry.game->key()];
        running.game = entry.game;
        running.processes.push_back(process.pid);
    }
    std::erase_if(processes_, [&](const auto& entry) { return entry.second.seen_in_scan != scans_; });
}

Tracker::KnownProcess Tracker::classify(const ProcessEntry& process) const
{
    // Gets an entry without a game, so that it is not examined again at the next look.
    if (process.pid < first_program || is_helper(process.name))
        return {.name = process.name};
    auto path = system_.processes->image_path(process.pid);
    // Without a path the file name has to do, which helps when just one game has a program of that
    // name.
    if (!path)
        return {.name = process.name, .game = index_.by_name(process.name)};
    if (auto program = index_.by_program(*path))
        return {.name = process.name, .game = std::move(program), .hands_on = true};
    // Two picked games may share a folder, and the folder table holds just the earlier one. A
    // program started by the later one would go to the wrong game without the starter.
    auto starter = game_that_started(process, *path);
    // Of several games in one folder it is the one that started this.
    if (auto game = index_.by_folder(*path); game && !(starter && starter->install_dir == game->install_dir))
        return {.name = process.name, .game = std::move(game)};
    // hands_on is handed down, so what this process starts in turn belongs to the game too.
    return {.name = process.name, .game = starter, .hands_on = starter != nullptr};
}

// Where a program is the game, what it starts is the game as well, wherever that lies: it may be a script or
// a launcher.
SharedGame Tracker::game_that_started(const ProcessEntry& process, std::string_view path) const
{
    // A browser or editor opened from a game would otherwise keep the session going after the game
    // has closed.
    if (!index_.knows_programs() || process.pid == system_.processes->own() || is_never_game(process.name))
        return nullptr;
    SharedGame starter;
    auto parent = system_.processes->parent(process.pid).value_or(0);
    // A parent whose game was told by its folder or name hands nothing on, and the second way
    // below is not tried for it.
    if (auto known = processes_.find(parent); known != processes_.end() && known->second.game)
        starter = known->second.hands_on ? known->second.game : nullptr;
    // The program may have ended, or turned into this one, before anybody saw it.
    else if (auto program = system_.processes->started_as(process.pid);
             program && !system_.processes->started_as(parent))
        starter = index_.by_program(*program);
    return starter && may_be_part_of(*starter, process.name, path) ? starter : nullptr;
}

// Pictures, addresses and sounds are left to programs that outlast the game: to those that the menu offers
// for it, and to the system's, as Wine's are. A game that the system brought along is made of such itself.
bool Tracker::may_be_part_of(const ScannedGame& game, std::string_view name, std::string_view path) const
{
    // Goes first, because shells and languages are often the system's own programs and the checks
    // below could refuse them.
    if (runs_games(name))
        return true;
    auto offered = system_.processes->offered(path);
    if (offered != Processes::Offered::No)
        return offered == Processes::Offered::AsEmulator;
    // Drive Z holds the Linux file system here. A game under /usr may be made of programs under
    // /usr; for a game elsewhere, a system program is not part of it.
    auto came_with_system = [](std::string_view place) {
        return normalize_dir(place).starts_with("z:\\usr\\");
    };
    return !system_.processes->is_system_program(path) ||
           (came_with_system(path) && came_with_system(game.install_dir));
}

std::optional<OutsideGame> Tracker::detect_outside_game(const std::vector<ProcessEntry>& processes,
                                                        ProcessId in_front, bool user_is_there,
                                                        std::int64_t delta, std::int64_t now)
{
    if (auto known = processes_.find(in_front); known != processes_.end() && known->second.game)
        return std::nullopt;
    auto process = std::ranges::find(processes, in_front, &ProcessEntry::pid);
    if (process == processes.end() || process->pid < first_program || is_helper(process->name))
        return std::nullopt;
    // The path is asked for when another program comes to the front, not at every scan. That there
    // is none is remembered as well.
    if (!seen_in_front_ || seen_in_front_->pid != in_front || seen_in_front_->name != process->name)
        seen_in_front_ = {process->name, in_front, system_.processes->image_path(in_front)};
    const auto& path = seen_in_front_->path;
    // The path may not have been readable when the process was classified, so the library's
    // folders are asked once more.
    if (!path || index_.by_folder(*path))
        return std::nullopt;
    return outside_games_.look_at(*path, in_front, now, delta, user_is_there);
}

void Tracker::finish_session(const std::string& key, std::int64_t end, std::vector<TrackerEvent>& events)
{
    // The key must be in sessions_. It may be a reference to the map's own key, which goes away
    // with the extracted entry, so it must not be used after this line.
    auto session = std::move(sessions_.extract(key).mapped());
    // begin_anew can put the start after the time the game was last seen; the length is then 0 and
    // not negative.
    auto ended_at = std::max(end, session.started_at);
    auto elapsed = ended_at - session.started_at;
    // A run that counts is handed over with its times. A shorter one that was announced still gets
    // its end, without a session. Anything else passes in silence.
    if (counts(elapsed, session.active_secs)) {
        PlaySession played{session.game, session.started_at, ended_at,
                           std::min(session.active_secs, elapsed)};
        events.emplace_back(GameEnded{session.game, std::move(played)});
    } else if (session.confirmed) {
        events.emplace_back(GameEnded{session.game, std::nullopt});
    }
}

SharedGame Tracker::game_of(ProcessId process)
{
    auto known = processes_.find(process);
    if (known == processes_.end()) { // It may have started just now.
        find_running_games(system_.processes->list());
        known = processes_.find(process);
    }
    if (known != processes_.end() && known->second.game)
        return known->second.game;
    // A helper has no game in processes_, but the folder it lies in still tells whose it is.
    auto path = system_.processes->image_path(process);
    return path ? index_.by_folder(*path) : nullptr;
}

bool Tracker::in_a_game(std::int64_t now)
{
    if (!last_scan_) // what runs since before this start is not known yet
        return true;
    // Looks at the processes afresh but leaves the sessions to scan, so a game that started since
    // then has none yet and counts as running.
    find_running_games(system_.processes->list());
    // What runs for longer without being played only lies in the background.
    return std::ranges::any_of(running_, [&](const auto& running) {
        // An unconfirmed session that began at 1000 counts as a loading game up to 1119 and no
        // longer from 1120.
        auto session = sessions_.find(running.first);
        return session == sessions_.end() || session->second.confirmed ||
               now - session->second.started_at < longest_loading;
    });
}

std::optional<GameStarted> Tracker::current_game() const
{
    std::optional<GameStarted> current;
    // Of several games it is the one that started last.
    for (const auto& [key, session] : sessions_)
        if (session.confirmed && (!current || session.started_at > current->started_at))
            current = {session.game, session.started_at};
    return current;
}

std::vector<ProcessId> Tracker::processes_now(std::string_view key)
{
    // Looks anew, so that processes started or ended since the last scan are right; all_game_pids
    // gives what the last look found.
    find_running_games(system_.processes->list());
    auto running = running_.find(key);
    return running == running_.end() ? std::vector<ProcessId>() : running->second.processes;
}

std::vector<ProcessId> Tracker::all_game_pids() const
{
    std::vector<ProcessId> all;
    for (const auto& [key, running] : running_)
        all.insert(all.end(), running.processes.begin(), running.processes.end());
    return all;
}

std::vector<OpenSession> Tracker::open_sessions() const
{
    std::vector<OpenSession> open;
    // Unconfirmed sessions are included. The values are those that restore_session takes to bring
    // a session back.
    for (const auto& [key, session] : sessions_)
        open.push_back({session.game, session.started_at, session.last_seen, session.active_secs});
    return open;
}

}
