// What several features know and change: the user's settings, the account on this PC, the game being played.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <vector>

#include "base/guarded.h"
#include "records/app.h"
#include "records/games.h"

namespace pexlo {

class AppState {
public:
    Guarded<Settings> settings;                 // changed through change_settings only
    Guarded<std::optional<Profile>> profile;    // written by connection/
    Guarded<std::optional<NowPlaying>> playing; // written by library/
    Guarded<SyncStatus> sync;                   // `pending` by library/, the rest by connection/
    Guarded<UpdateState> update;
    std::atomic<bool> do_not_disturb = false; // for this run: friends and messages show no toasts

    // What waits until a page asks for it.
    Guarded<std::optional<RatePrompt>> rate_prompt;                     // in the window "rate"
    Guarded<std::optional<std::array<std::string, 2>>> pending_open;    // a game and its title, or "@name"
    Guarded<std::optional<std::array<std::string, 2>>> pending_channel; // a server and its channel
    Guarded<std::optional<std::string>> pending_invite;

    // What library/ tells connection/, which stands above it and fills these when it is made. They return at
    // once.
    using Notice = std::function<void()>;
    Notice playing_changed = [] {};  // another game is being played, or none: friends hear of it
    Notice session_recorded = [] {}; // a finished session waits for the service
    Notice games_added = [] {};      // there are games that the service was not asked about yet
    Notice games_scanned = [] {};    // the launchers have been read: what is installed is known

    Notice check_for_update = [] {}; // asked for every 20 minutes, on a thread that may wait; setup/ fills it

    // Gives the settings after the change. Then every step runs that a feature added when it was made: it
    // compares the two and returns at once.
    using SettingsStep = std::function<void(const Settings& before, const Settings& now)>;
    Settings change_settings(const SettingsChange& change);
    void at_settings_change(SettingsStep step) { settings_steps_.lock()->push_back(std::move(step)); }

private:
    Guarded<std::vector<SettingsStep>> settings_steps_;
};

}
