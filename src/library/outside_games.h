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

namespace pexlo {

struct OutsideGame {
    PcPath folder;
    std::string name;
    std::optional<std::uint32_t> steam_app_id;
    PcPath exe_path;
    std::int64_t first_seen = 0; // unix seconds
    std::int64_t active_secs = 0;
};

class OutsideGames {
public:
    explicit OutsideGames(Platform system) : system_(std::move(system)) {}

    // The program in front at `now`, `delta` seconds after the last look. Gives each game once.
    std::optional<OutsideGame> look_at(std::string_view exe_path, std::int64_t now, std::int64_t delta,
                                       bool user_is_there);

private:
    struct Candidate {
        std::int64_t first_seen = 0, active_secs = 0;
        bool decided = false;
    };

    Platform system_;
    std::unordered_map<std::string, Candidate> candidates_; // by comparable path
};

}
