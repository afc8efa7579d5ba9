// A run of a game: while it lasts, and when it is over.
#pragma once

#include <cstdint>

#include "store/game_key.h"

namespace pexlo {

struct PlaySession {
    SharedGame game;
    std::int64_t started_at = 0, ended_at = 0; // unix seconds
    std::int64_t active_secs = 0;              // in front of the user, who was there
};

struct OpenSession {
    SharedGame game;
    std::int64_t started_at = 0, last_seen_at = 0;
    std::int64_t active_secs = 0;
};

}
