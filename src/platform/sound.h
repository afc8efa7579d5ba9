// Playing tones, and listening to what the PC plays and hears.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/clock.h"
#include "platform/processes.h"

namespace pexlo {

// All that is captured: two channels of signed 16-bit little-endian samples, interleaved.
inline constexpr std::size_t sound_frames_per_second = 48'000;
inline constexpr std::size_t sound_frame_bytes = 4;

// Belongs to one thread at a time. While nothing plays, there may be no frames at all.
class SoundCapture {
public:
    virtual ~SoundCapture() = default;

    // Appends the whole frames that have come, waiting at most `time` for the first. False when the capture
    // has ended for good.
    virtual bool read(std::string& frames, Milliseconds time) = 0;
};

// One channel.
struct Waveform {
    std::vector<std::int16_t> samples;
    std::uint32_t samples_per_second = 0;
};

class Sound {
public:
    enum class Repeat { Once, UntilStopped };
    enum class Tree { Only, AllBut };

    virtual ~Sound() = default;

    // Takes the place of the one that plays. Both return at once; without speakers nothing happens.
    virtual void play(Waveform waveform, Repeat repeat) = 0;
    virtual void stop_playing() = 0;

    // These wait for the system for a moment, and give null when it has no such sound to give.
    virtual std::unique_ptr<SoundCapture> capture_output() = 0;
    virtual std::unique_ptr<SoundCapture> capture_microphone() = 0;
    // A process with all its descendants, or everything else; also what they begin to play later.
    virtual std::unique_ptr<SoundCapture> capture_tree(ProcessId root, Tree tree) = 0;

    // The processes that play something now.
    virtual std::vector<ProcessId> playing_processes() = 0;
    // Without a microphone the system gives what the speakers play in its place.
    virtual bool hears_speakers() = 0;
};

}
