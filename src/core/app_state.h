// What several features know and change: the user's settings, the account on this PC, the game being played.
#pragma once

#include <functional>

#include "base/guarded.h"
#include "records/app.h"

namespace pexlo {

class AppState {
public:
    Guarded<Settings> settings;
    Guarded<std::optional<Profile>> profile;    // written by connection/
    Guarded<std::optional<NowPlaying>> playing; // written by library/
    Guarded<SyncStatus> sync;                   // `pending` by library/, the rest by connection/
    Guarded<UpdateState> update;
    Guarded<EpicState> epic;

    // For the features that connection/ stands on; it fills them when it is made. They return at once.
    std::function<void()> playing_changed = [] {}; // another game is being played, or none: friends hear of it
    std::function<void()> games_added = [] {};     // there are games that the service was not asked about yet
};

}
