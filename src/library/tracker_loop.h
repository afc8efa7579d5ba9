// Drives the tracker: looks at the running programs every few seconds for as long as Pexlo runs, shows what
// is being played and keeps what was played.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "library/library.h"

namespace pexlo {

using SessionStarts = std::map<std::string, std::int64_t>; // by the game's key

class TrackerLoop {
public:
    explicit TrackerLoop(Core& core) : core_(core), library_(*core.library) {}

    void run(); // until the program stops

private:
    void start();
    void fill_epic_art();
    void recover_sessions();

    void pass();
    void tell(const GameStarted& started);
    void tell(const GameEnded& ended);
    void tell(const OutsideGame& found);
    void record(const PlaySession& session);
    void record_again();
    void tell_of_sessions();
    void save_checkpoint_when_due(const std::vector<OpenSession>& running, bool anything_happened);
    void save_checkpoint(const std::vector<OpenSession>& running);
    void rescan_when_due();

    Core& core_;
    Library& library_;
    bool anything_runs_ = false;
    std::vector<PlaySession> unrecorded_; // tried again later: the disk may have been full
    int account_ = 0;                     // whose they are, in sign-outs before it
    SessionStarts saved_;                 // at the last checkpoint
    Milliseconds saved_at_{0}, scanned_at_{0}, failed_at_{0};
};

}
