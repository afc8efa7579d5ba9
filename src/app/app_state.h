// What the shell's own commands and windows share.
#pragma once

#include "base/guarded.h"
#include "records/app.h"

namespace pexlo {

class AppState {
public:
    Guarded<Settings> settings;
    Guarded<std::optional<Profile>> profile;
    Guarded<std::optional<NowPlaying>> playing;
    Guarded<SyncStatus> sync;
    Guarded<UpdateState> update;
    Guarded<EpicState> epic;
};

}
