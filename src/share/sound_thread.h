// The sound that belongs to what is shared. Pexlo's own is never in it: the others would hear themselves.
#pragma once

#include <functional>
#include <thread>

#include "platform/whose_sound.h"
#include "share/sources.h"

namespace pexlo {

// Destroying it waits until the last piece has been handed on.
using SoundThread = std::jthread;

// Of a window its process with all that descend from it; of a monitor every program, or all but those for
// talking. `on_piece` gets about 20 ms at a time in the form of platform/sound.h, and nothing while nothing
// plays. Null when no sound can be captured.
std::unique_ptr<SoundThread> spawn_share_audio_thread(Core& core, const ShareTarget& target,
                                                      VoicesChoice voices,
                                                      std::function<void(std::string_view frames)> on_piece);

}
