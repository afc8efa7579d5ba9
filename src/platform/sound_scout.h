#pragma once

#include "platform/platform.h"
#include "platform/sound.h"
#include "platform/whose_sound.h"

namespace pexlo {

// All that the PC plays, but for Pexlo's own sound: the voices of a call must not come back to it. While it
// is read, it looks out for programs that begin to play. Null where no sound can be captured.
std::unique_ptr<SoundCapture> capture_other_programs(const Platform& system, Clock& clock,
                                                     VoicesChoice voices);

}
