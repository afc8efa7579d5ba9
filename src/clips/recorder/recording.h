#pragma once

#include "clips/encoder/encoder.h"
#include "clips/recorder/sound_track.h"
#include "platform/screens.h"

namespace pexlo {

// The monitor with that number, else the main one.
Result<ScreenArea> recorded_monitor(Screens& screens, std::uint32_t number);
Arguments screen_input(const Platform& system, ScreenArea area, std::uint32_t fps, bool with_pointer);

// One run of ffmpeg, which films a monitor and its sounds into a folder of segments. When this goes, the
// segments go too.
class Recording {
public:
    static Result<std::unique_ptr<Recording>> start(Core& core, Encoder& encoder,
                                                    const RecorderSettings& settings, const Path& buffer);
    ~Recording();

    // Looks after it, twice a second. None while all is well, else why it has stopped.
    std::optional<std::string> watch();
    // It would now be made differently, or can no longer keep picture and sound together.
    bool is_outdated(const RecorderSettings& settings) const;

    bool has_begun() const { return has_begun_; } // its first segment is there
    Milliseconds age() const { return core_.clock->uptime() - started_; }
    EncoderKind kind() const { return kind_; }
    std::vector<std::string> track_labels() const;

private:
    Recording(Core& core, RecorderSettings settings, Path buffer, ScreenArea area, EncoderKind kind);

    Arguments arguments(const Encoder& encoder) const;
    void release_sound(std::optional<std::int64_t> first_picture);

    Core& core_;
    const RecorderSettings settings_;
    const Path buffer_;
    const ScreenArea area_;
    const EncoderKind kind_;
    const Milliseconds started_;
    const std::int64_t started_at_; // unix milliseconds
    bool has_begun_ = false;
    std::vector<std::unique_ptr<SoundTrack>> tracks_;
    std::unique_ptr<EncoderProcess> process_;
};

}
