#pragma once

#include <string>
#include <string_view>

#include "base/clock.h"

namespace pexlo {

// Makes a steady stream of a captured sound, however that behaves: exactly as many frames as time has
// passed. What fails to come is silence, and what piles up is dropped.
class SoundPacer {
public:
    explicit SoundPacer(Milliseconds start) : start_(start), looked_at_(start) {}

    // For somebody who listens meanwhile: once it came late it stays so, for each catching up is heard.
    void add(std::string_view frames) { queue_ += frames; }
    // For a recording. These have just been heard: what is missing before them was silence, and after a delay
    // they catch up with the picture.
    void add(std::string_view frames, Milliseconds now);
    std::string take_due(Milliseconds now);

private:
    std::int64_t due(Milliseconds now);
    void catch_up(Milliseconds now);

    Milliseconds start_;
    std::int64_t sent_ = 0; // frames
    std::string queue_;
    std::size_t always_waiting_ = SIZE_MAX; // bytes, since it was last looked at
    Milliseconds looked_at_;
};

}
