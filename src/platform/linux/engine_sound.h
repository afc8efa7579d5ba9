// The page engine's part for sound: a process of its own, which plays and records for all pages.
#pragma once

#include "platform/linux/sound_server.h"

namespace pexlo {

// One that knows only an earlier sound server never finds this one. It is ended, and the engine begins
// another as soon as it is needed. False where the server does not answer.
bool end_lost_engine_sound(SoundServer& server, Processes& processes);

}
