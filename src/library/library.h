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
    explicit Library(Core& core) : epic(core), core_(core), tracker_(Tracker(core.system)) {}

    EpicImport epic;

    // Reads the launchers again, and tells the store, the tracker and the page. Takes a while; one at a time.
    void rescan();
    void scan_launchers(); // the same, and does not tell the page

    SharedGame game(std::string_view key);
    SharedGame game_of(ProcessId process);
    bool is_removed(ProcessId process) const;  // its game was, from the library
    bool launcher_lists(std::string_view key); // as installed, at the last scan
    // As the processes in it will name it: it may be a link by now, or its disk may have a letter.
    PcPath as_named_now(const PcPath& stored_folder) const;

    // A game that no launcher lists. False when the user said that it is none.
    Result<bool> add_outside_game(const ScannedGame& game);
    // The user says that this is no game: it leaves the library for good.
    Result<> forget_game(std::string_view key);

    std::vector<ProcessId> running_processes(std::string_view key);
    bool in_a_game(); // also in one that began a moment ago and is not shown as played yet
    // False when that was just asked for: it takes a while until the tracker sees a game.
    bool ask_to_start(std::string_view key);
    void forget_start(std::string_view key); // it failed
    void expect_end(std::string_view key);   // the user closes the game
    void detect_other_games(bool on);        // also those that no launcher lists
    // The shop's app whose files are about to change, and which therefore does not start; else empty.
    void set_being_installed(std::string app);
    bool is_being_installed(std::string_view app);

    // What has been played so far of the games that run; they go on with new sessions.
    void record_played();
    void refresh_pending_uploads();

    // Whose the history is, as the number of sign-outs before it.
    int account() const { return account_; }
    // For what was begun for an account: unpaired() when that has left since.
    template <class Write>
    std::invoke_result_t<Write> write_for(int account, Write write)
    {
        std::scoped_lock lock(changing_list_);
        if (account != account_)
            return unpaired();
        return write();
    }
    void forget_account(SignOut who);

    Signal<> games_scanned;                  // the launchers have been read: what is installed is known
    Signal<> games_added;                    // there are games that the service was not asked about yet
    Signal<> session_recorded;               // a finished session waits for the service
    Signal<const std::string&> build_wanted; // the shop's app is about to start
    Signal<const std::vector<ProcessId>&> games_seen; // after every look at the running programs

private:
    friend class TrackerLoop;
    friend Guarded<Tracker>& tracker_of(Library& library); // for tests

    std::vector<ScannedGame> without_ignored(std::vector<ScannedGame> games) const;
    bool is_ignored(const OutsideGame& found) const;
    // One that was found running, with its session so far.
    void add_found_game(const OutsideGame& found, int account);
    Result<bool> add_to_list(const OutsideGame& found, bool ignored);

    // What the page and friends see as being played.
    void show_started(const GameStarted& started);
    void show_ended(std::string_view key);
    void show(const std::optional<GameStarted>& game);

    Core& core_;
    // The locks in their order: each may be taken while one above it is held, and never the other way round.
    std::mutex scanning_;
    std::mutex changing_list_; // while the store's list and the tracker's change together
    std::mutex showing_;
    Guarded<Tracker> tracker_;
    Guarded<std::set<std::string, std::less<>>> listed_;
    Guarded<std::map<std::string, Milliseconds, std::less<>>> asked_to_start_; // when, as uptime
    Guarded<std::string> being_installed_;
    std::atomic<int> account_ = 0;
};

// In all, as the library shows it.
std::int64_t minutes_played(Core& core, std::string_view key);

// What the service is told of this PC.
DeviceSpecs device_specs(const Platform& system);

// Where Steam is installed, or was, as native paths.
std::vector<Path> steam_folders(const Platform& system);

void make_library(Core& core);
void begin_library(Core& core); // starts the loops
void add_library_commands(Commands& commands);

}
