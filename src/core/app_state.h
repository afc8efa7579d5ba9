// What several features know and change: the user's settings, the account on this PC, the game being played.
#pragma once

#include <array>
#include <atomic>

#include "base/guarded.h"
#include "base/signal.h"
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

    // Gives them as they are afterwards.
    Settings change_settings(const std::function<void(Settings&)>& change);

    Signal<const Settings&, const Settings&> settings_changed; // as they were before, and are now
    Signal<> playing_changed; // another game is being played or none, or friends may see more or less of it
    Signal<> update_check_wanted; // on a thread that may wait
};

}
