// The program's own short sounds. One plays at a time: a new one cuts the last one off.
#pragma once

#include <optional>
#include <string_view>

#include "platform/sound.h"

namespace pexlo {

enum class Tone { Ring, Ringback, Connected, Ended, Clip, Shot };

// Returns at once. The two rings go on until Sound::stop_playing or another tone.
void play_tone(Sound& sound, Tone tone);

// The tones of a call, as its page names them.
std::optional<Tone> tone_from_name(std::string_view name);

}
