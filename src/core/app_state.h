// What several features know and change: the user's settings, the account on this PC, the game being played.
#pragma once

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
};

}
