#pragma once

#include <atomic>
#include <mutex>

#include "core/core.h"
#include "records/games.h"

namespace pexlo {

struct LocalGame;

// Tells the service which games are installed, and learns what it knows about them.
class LibrarySync {
public:
    explicit LibrarySync(Core& core);

    void sync(); // reports and looks up; returns at once

    // These wait for the service.
    void report();  // at most every 20 hours, once the launchers have been read
    void look_up(); // the games whose cards are missing or old

private:
    Result<std::vector<LookupResult>> look_up(const std::vector<LocalGame>& games);
    Result<std::vector<LookupResult>> look_up_singly(const std::vector<LocalGame>& games);

    Core& core_;
    std::mutex reporting_, looking_up_; // one at a time: the next one finds what is left
    std::atomic<bool> scanned_ = false, emptied_ = false;
    Bell first_scan_;
};

// Asks the service about one game; none where it does not know it, or refuses to say.
Result<std::optional<GameCard>> look_up_game(Core& core, const LocalGame& game);

}
