// The PC's games: which are installed, which one runs, how long each was played.
#pragma once

#include <atomic>
#include <map>
#include <mutex>
#include <set>

#include "base/guarded.h"
#include "core/commands.h"
#include "library/epic_import.h"
#include "library/play/play.h"
#include "library/play/shop_build.h"
#include "library/tracker.h"
#include "records/device.h"

namespace pexlo {

class Library {
public:
    explicit Library(Core& core) : tracker(Tracker(core.system)), epic(core), core_(core) {}

    Guarded<Tracker> tracker;
    EpicImport epic;
    // When each game was last asked to start, as uptime: it takes a while until the tracker sees it.
    Guarded<std::map<std::string, Milliseconds, std::less<>>> asked_to_start;
    // The shop's app whose files are about to change, and which therefore does not start; else empty.
    Guarded<std::string> being_installed;

    // Reads the launchers again, and tells the store, the tracker and the page. Takes a while; one at a time.
    void rescan();
    void scan_launchers(); // the same, and does not tell the page

    bool launcher_lists(std::string_view key); // as installed, at the last scan
    // As the processes in it will name it: it may be a link by now, or its disk may have a letter.
    PcPath as_named_now(const PcPath& stored_folder) const;

    // A game that no launcher lists. False when the user said that it is none.
    Result<bool> add_outside_game(const ScannedGame& game);
    // One that was found running, with its session so far.
    bool add_found_game(const OutsideGame& found);
    // The user says that this is no game: it leaves the library for good.
    Result<> forget_game(std::string_view key);

    void forget_account();
    std::atomic<int> sign_outs = 0; // what was begun before another one belongs to an account that left

    // What the page and friends see as being played.
    void show_started(const GameStarted& started);
    void show_ended(std::string_view key);

    void refresh_pending_uploads();

    Signal<> games_scanned;    // the launchers have been read: what is installed is known
    Signal<> games_added;      // there are games that the service was not asked about yet
    Signal<> session_recorded; // a finished session waits for the service
    Signal<const std::string&> build_wanted;          // the shop's app is about to start
    Signal<const std::vector<ProcessId>&> games_seen; // after every look at the running programs

private:
    std::vector<ScannedGame> without_ignored(std::vector<ScannedGame> games) const;
    bool is_ignored(const OutsideGame& found) const;
    void show(const std::optional<GameStarted>& game);

    Core& core_;
    Guarded<std::set<std::string, std::less<>>> listed_;
    std::mutex scanning_;
    // Held while the store's list and the tracker's change together.
    std::mutex changing_list_;
    std::mutex showing_;
};

// What the service is told of this PC.
DeviceSpecs device_specs(const Platform& system);

// Where Steam is installed, as a native path.
std::optional<Path> steam_folder(const Platform& system);

void make_library(Core& core);
void begin_library(Core& core); // starts the loops
void add_library_commands(Commands& commands);

}
