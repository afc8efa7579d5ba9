#pragma once

#include "clips/encoder/encoder.h"
#include "clips/recorder/film.h"
#include "clips/recorder/sound_track.h"
#include "platform/screens.h"

namespace pexlo {

// The chosen monitor, else the main one.
Result<ScreenArea> recorded_monitor(Screens& screens, const RecorderSettings& settings);
// The one that the chosen monitor has among these; a further one while it is away.
std::uint32_t monitor_number(const std::vector<ScreenMonitor>& monitors, const RecorderSettings& settings);
Arguments screen_input(const Platform& system, ScreenArea area, std::uint32_t fps, bool with_pointer);

// One run of ffmpeg, which films a monitor and its sounds.
class Recording {
public:
    // Into a folder that is not there yet.
    static Result<std::unique_ptr<Recording>> start(Core& core, Encoder& encoder,
                                                    const RecorderSettings& settings, Path folder);
    ~Recording();

    // Looks after it, twice a second. None while all is well, else why it has stopped.
    std::optional<std::string> watch();
    // It would now be made differently, can no longer keep picture and sound together, or stays behind.
    bool is_outdated(const RecorderSettings& settings);

    const std::shared_ptr<Film>& film() const { return film_; }
    bool has_begun() const { return has_begun_; } // the film's first piece is there
    Milliseconds age() const { return core_.clock->uptime() - started_; }
    EncoderKind kind() const { return kind_; }

private:
    Recording(Core& core, RecorderSettings settings, ScreenArea area, EncoderKind kind);

    Arguments arguments(const Encoder& encoder) const;
    bool clock_was_set();
    bool pc_has_slept();
    bool stays_behind();
    void release_sound(std::optional<std::int64_t> first_picture);

    Core& core_;
    const RecorderSettings settings_;
    const ScreenArea area_;
    const EncoderKind kind_;
    const Milliseconds started_;
    const std::int64_t started_at_; // unix milliseconds
    std::shared_ptr<Film> film_;
    bool has_begun_ = false, clock_looked_set_ = false;
    Milliseconds looked_at_;
    std::optional<Milliseconds> behind_since_;
    std::vector<std::unique_ptr<SoundTrack>> tracks_;
    std::unique_ptr<EncoderProcess> process_;
};

}
