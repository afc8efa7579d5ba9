// Notices games that no launcher lists: whatever the user plays in front for three minutes is looked at once,
// by its path and by the files around it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/pc_path.h"
#include "platform/platform.h"
#include "platform/processes.h"

namespace pexlo {

struct OutsideGame {
    PcPath folder;
    std::string name;
    std::optional<std::uint32_t> steam_app_id;
    PcPath exe_path;
    // Of the run that goes on: earlier ones are over, and what lay between them was no play.
    std::int64_t first_seen = 0, last_seen = 0; // unix seconds
    std::int64_t active_secs = 0;
};

// None: nothing around the program tells that it is a game.
std::optional<PcPath> game_folder(const Platform& system, std::string_view exe_path);

class OutsideGames {
public:
    explicit OutsideGames(Platform system) : system_(std::move(system)) {}

    // The program in front at `now`, `delta` seconds after the last look. Gives each game once.
    std::optional<OutsideGame> look_at(std::string_view exe_path, ProcessId process, std::int64_t now,
                                       std::int64_t delta, bool user_is_there);
    // The PC slept: what goes on running is a new run.
    void end_runs();

private:
    struct Candidate {
        ProcessId process = 0; // that of the present run
        std::int64_t first_seen = 0, active_secs = 0;
        std::int64_t played_secs = 0; // in all runs
        bool decided = false;
    };

    Platform system_;
    std::unordered_map<std::string, Candidate> candidates_; // by comparable path
};

}
