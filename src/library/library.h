// The PC's games: which are installed, which one runs, how long each was played.
#pragma once

#include "base/guarded.h"
#include "core/commands.h"
#include "library/tracker.h"

namespace pexlo {

class Library {
public:
    explicit Library(Core& core);

    // Reads the launchers again, and tells the store, the tracker and the page. Takes a while; one at a time.
    void rescan();
    // Takes a game off the lists for good: the user says that it is none.
    Result<> forget(std::string_view key);

    Guarded<Tracker> tracker;

private:
    Core& core_;
    std::mutex rescanning_;
};

Result<> make_library(Core& core); // opens the database; a failure ends the start
void begin_library(Core& core);    // starts the loops
void add_library_commands(Commands& commands);

}
