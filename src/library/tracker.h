// Which games of the library are being played, told from the running programs: when each started, how long it
// was really played, and whether that is worth keeping. It has no thread of its own; tracker_loop.cpp drives
// it.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <variant>
#include <vector>

#include "library/outside_games.h"
#include "platform/processes.h"
#include "store/play_session.h"

namespace pexlo {

struct GameStarted {
    SharedGame game;
    std::int64_t started_at;
};
struct GameEnded {
    SharedGame game;
    std::optional<PlaySession> session; // when it counts
};
using TrackerEvent = std::variant<GameStarted, GameEnded, OutsideGame>;

// Finds the game that a program belongs to.
class ExeIndex {
public:
    ExeIndex() = default;
    ExeIndex(std::vector<SharedGame> games, const Platform& system);

    const std::vector<SharedGame>& games() const { return games_; }
    bool knows_programs() const { return !programs_.empty(); }
    SharedGame by_key(std::string_view key) const;
    SharedGame by_folder(std::string_view path) const;     // of games inside each other the inner one
    SharedGame by_program(std::string_view path) const;    // of those that no launcher lists
    SharedGame by_name(const std::string& exe_name) const; // only where no two games share the name

private:
    std::vector<SharedGame> games_;
    std::unordered_map<std::string, SharedGame> folders_, programs_; // by comparable path
    std::unordered_map<std::string, SharedGame> names_; // none where several games share the name
};

class Tracker {
public:
    explicit Tracker(Platform system) : system_(system), outside_games_(system) {}

    void set_library(std::vector<ScannedGame> games);
    void set_detect_outside(bool on) { detect_outside_ = on; }

    // A game that was found running outside the library, with its session so far.
    void add_game(ScannedGame game, std::int64_t started_at, std::int64_t active_secs,
                  std::int64_t last_seen);
    // Takes the game out of the library; what was played of it just now is forgotten.
    void remove_game(std::string_view key);
    // The account leaves this PC: what still runs is played anew, for whoever comes next.
    void begin_anew(std::int64_t now);
    // What has been played so far of the running games, where it counts; they go on with new sessions.
    std::vector<PlaySession> take_played();
    // Goes on with a session that a crash interrupted; false when the game is gone from the library.
    bool restore_session(std::string_view key, std::int64_t started_at, std::int64_t last_seen,
                         std::int64_t active_secs);

    // The user closes this game: once it is gone it will not come back by itself.
    void expect_end(std::string_view key);

    // Looks at the running programs. To be called every few seconds.
    std::vector<TrackerEvent> scan(std::int64_t now);

    SharedGame game(std::string_view key) const { return index_.by_key(key); }
    SharedGame game_of_program(std::string_view path) const { return index_.by_folder(path); }
    SharedGame game_of(ProcessId process); // looks anew at one that it does not know
    // The game being played, with its start: of several the one that started last.
    std::optional<GameStarted> current_game() const;
    bool in_a_game(std::int64_t now);                           // looks anew
    std::vector<ProcessId> processes_now(std::string_view key); // looks anew
    std::vector<ProcessId> all_game_pids() const;               // as of the last look
    std::vector<OpenSession> open_sessions() const;

private:
    struct RunningSession {
        SharedGame game;
        std::int64_t started_at = 0, last_seen = 0, active_secs = 0;
        bool confirmed = false;       // shown as being played
        bool already_running = false; // was there before the tracker looked
        bool closing = false;         // by the user
    };
    struct KnownProcess {
        std::string name;
        SharedGame game;       // none: not a game of the library
        bool hands_on = false; // what it starts is that game as well
        std::uint64_t seen_in_scan = 0;
    };
    struct SeenInFront {
        std::string name;
        ProcessId pid = 0;
        std::optional<PcPath> path;
    };
    struct RunningGame {
        SharedGame game;
        std::vector<ProcessId> processes;
    };

    void set_library(std::vector<SharedGame> games);
    KnownProcess classify(const ProcessEntry& process) const;
    SharedGame game_that_started(const ProcessEntry& process, std::string_view path) const;
    bool may_be_part_of(const ScannedGame& game, std::string_view name, std::string_view path) const;
    bool is_shown(const RunningGame& running, ProcessId in_front) const;
    void forget_processes();
    void find_running_games(const std::vector<ProcessEntry>& processes);
    std::optional<OutsideGame> detect_outside_game(const std::vector<ProcessEntry>& processes,
                                                   ProcessId in_front, bool user_is_there, std::int64_t delta,
                                                   std::int64_t now);
    void finish_session(const std::string& key, std::int64_t end, std::vector<TrackerEvent>& events);

    Platform system_;
    OutsideGames outside_games_;
    bool detect_outside_ = false;

    ExeIndex index_;
    std::unordered_map<ProcessId, KnownProcess> processes_;
    std::map<std::string, RunningGame, std::less<>> running_;     // by key, as of the last scan
    std::map<std::string, RunningSession, std::less<>> sessions_; // by key
    std::optional<SeenInFront> seen_in_front_;
    std::optional<std::int64_t> last_scan_;
    std::uint64_t scans_ = 0;
};

}
