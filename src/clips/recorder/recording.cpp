#include "clips/recorder/recording.h"

#include <algorithm>

#include <fmt/format.h>

#include "clips/clip_folder.h"
#include "clips/encoder/reports.h"
#include "clips/recorder/settings.h"
#include "platform/video_tools.h"

namespace pexlo {

namespace {

constexpr Milliseconds longest_hold = Seconds(10), longest_start = Seconds(40), longest_clock_jump{200},
                       longest_pause = Seconds(30), longest_lag = Seconds(10);
constexpr std::uint64_t most_waiting_bytes = 256 << 20; // of pictures before the encoder

}

std::uint32_t monitor_number(const std::vector<ScreenMonitor>& monitors, const RecorderSettings& settings)
{
    if (settings.monitorName.empty())
        return settings.monitor;
    auto named = std::ranges::find(monitors, settings.monitorName, &ScreenMonitor::name);
    return static_cast<std::uint32_t>(named - monitors.begin());
}

Result<ScreenArea> recorded_monitor(Screens& screens, const RecorderSettings& settings)
{
    auto monitors = screens.monitors();
    auto number = monitor_number(monitors, settings);
    if (monitors.empty())
        return said("No screen can be recorded.");
    if (number < monitors.size())
        return monitors[number].area;
    auto main = std::ranges::find_if(monitors, &ScreenMonitor::primary);
    return (main == monitors.end() ? monitors.front() : *main).area;
}

Arguments screen_input(const Platform& system, ScreenArea area, std::uint32_t fps, bool with_pointer)
{
    return system.children->video_tools().screen_input({area.x, area.y, static_cast<int>(area.size.width),
                                                        static_cast<int>(area.size.height), fps,
                                                        with_pointer});
}

Result<std::unique_ptr<Recording>> Recording::start(Core& core, Encoder& encoder,
                                                    const RecorderSettings& settings, Path folder)
{
    auto kind = TRY(encoder.pick(settings.encoder));
    auto area = TRY(recorded_monitor(*core.system.screens, settings));
    std::unique_ptr<Recording> recording(new Recording(core, settings, area, kind));
    for (auto [track, wanted] : {std::pair(TrackKind::Game, settings.gameAudio),
                                 {TrackKind::Discord, settings.discordAudio},
                                 {TrackKind::Microphone, settings.mic}})
        if (wanted)
            recording->tracks_.push_back(TRY(SoundTrack::open(core, track)));
    std::vector<std::string> labels;
    for (const auto& track : recording->tracks_)
        labels.push_back(track->label());
    if (!make_folder(folder))
        return said("The folder for the recording could not be made.");
    // ffmpeg writes for all to read. The folders above may be links, past the one that keeps other users out.
    std::error_code ignored;
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, ignored);
    recording->film_ = std::make_shared<Film>(std::move(folder), std::move(labels), recording->started_at_);
    // From inside the folder, so that nothing in its path can be taken for a pattern.
    recording->process_ = TRY(encoder.start({.arguments = recording->arguments(encoder),
                                             .folder = recording->film_->folder,
                                             .on_ready = [&it = *recording](std::string_view log) {
                                                 it.release_sound(first_picture_time(log));
                                             }}));
    return recording;
}

Recording::Recording(Core& core, RecorderSettings settings, ScreenArea area, EncoderKind kind)
    : core_(core)
    , settings_(std::move(settings))
    , area_(area)
    , kind_(kind)
    , started_(core.clock->uptime())
    , started_at_(core.clock->unix_millis())
    , looked_at_(started_)
{}

Recording::~Recording()
{
    process_.reset();
    tracks_.clear();
    if (film_)
        film_->end();
}

std::optional<std::string> Recording::watch()
{
    // It would go on without that sound, and nobody would know before the next clip.
    if (std::ranges::any_of(tracks_, &SoundTrack::has_ended))
        process_->stop();
    if (auto failure = process_->failure())
        return failure;
    if (age() > longest_hold)
        release_sound(std::nullopt);
    if (!film_->leave_room())
        return std::string(disk_is_full);
    has_begun_ = has_begun_ || !film_->all().pieces.empty();
    if (!has_begun_ && age() > longest_start)
        return "ffmpeg stopped unexpectedly.";
    return std::nullopt;
}

bool Recording::is_outdated(const RecorderSettings& settings)
{
    return clock_was_set() || pc_has_slept() || stays_behind() || !records_alike(settings, settings_) ||
           recorded_monitor(*core_.system.screens, settings) != area_;
}

// Pictures are timed by the PC's clock and sound by counting.
bool Recording::clock_was_set()
{
    auto jump = Milliseconds(core_.clock->unix_millis() - started_at_) - age();
    bool looks_set = std::chrono::abs(jump) >= longest_clock_jump;
    // A busy PC may pause between the two questions, but not twice running.
    return std::exchange(clock_looked_set_, looks_set) && looks_set;
}

// ffmpeg would fill the hours with copies of one picture.
bool Recording::pc_has_slept()
{
    auto now = core_.clock->uptime();
    return now - std::exchange(looked_at_, now) > longest_pause;
}

// Where ffmpeg gets no more of the processor than it needs, it never makes up for a time when it got less.
bool Recording::stays_behind()
{
    auto now = core_.clock->uptime();
    bool is_behind = has_begun_ && Milliseconds(core_.clock->unix_millis() - film_->reaches()) > longest_lag;
    behind_since_ = is_behind ? std::optional(behind_since_.value_or(now)) : std::nullopt;
    return is_behind && now - *behind_since_ > longest_lag;
}

Arguments Recording::arguments(const Encoder& encoder) const
{
    Arguments sounds, sound_output;
    for (std::size_t i = 0; i < tracks_.size(); ++i) {
        sounds = joined({sounds, tracks_[i]->input()});
        sound_output = joined({sound_output, {"-map", fmt::format("{}:a", i)}});
    }
    if (!tracks_.empty())
        sound_output = joined({sound_output, {"-c:a", "aac", "-b:a", "160k", "-ar", "48000", "-ac", "2"}});

    auto size = recorded_size(area_.size, settings_);
    auto filmed = area_;
    filmed.size = {area_.size.width & ~1u, area_.size.height & ~1u};
    // With these flags ffmpeg converts in two thirds of the time, and leaves a picture of the right size
    // sharp.
    auto filters =
        fmt::format("[{}:v]scale={}:{}:flags=area+full_chroma_inp:out_color_matrix=bt709:"
                    "out_range=tv,format={},fps={}[v]",
                    tracks_.size(), size.width, size.height, Encoder::pixel_format(kind_), settings_.fps);
    // Room for half a second, so that a busy PC costs no pictures.
    auto waiting = std::clamp<std::uint64_t>(most_waiting_bytes / (filmed.size.pixels() * 4), 8,
                                             std::max(settings_.fps / 2, 8u));
    // Left to itself, this encoder cuts each picture into slices that wait for each other: beside a game that
    // keeps every processor busy, most pictures would be lost. Each thread but the first holds one picture
    // back: a tenth of a second in all.
    auto threads =
        kind_ == EncoderKind::Software
            ? Arguments{"-threads:v", std::to_string(settings_.fps / 10 + 1), "-thread_type:v", "frame"}
            : Arguments();
    // The last piece is written as it goes, and each can be read on from the one before without a gap.
    const char* seamless = "mpegts_flags=+initial_discontinuity:flush_packets=1";
    return joined(
        {sounds,
         {"-thread_queue_size", std::to_string(waiting)},
         screen_input(core_.system, filmed, settings_.fps, true), // the last: see first_picture_time
         {"-filter_complex", filters, "-map", "[v]"},
         sound_output,
         encoder.video_arguments(kind_, recorded_kbps(size, settings_), settings_.fps),
         threads,
         Encoder::colours(),
         {"-f", "segment", "-segment_time", std::to_string(Film::piece_length.count()), "-segment_format",
          "mpegts"},
         {"-segment_format_options", seamless, "-reset_timestamps", "0", Film::piece_names}});
}

void Recording::release_sound(std::optional<std::int64_t> first_picture)
{
    // On a busy PC a good while passes between ffmpeg's first picture and its saying so.
    auto began = core_.clock->uptime();
    if (auto after_start = Milliseconds(first_picture.value_or(0) - started_at_);
        after_start.count() >= 0 && started_ + after_start < began)
        began = started_ + after_start;
    if (first_picture)
        film_->set_beginning(started_at_ + (began - started_).count());
    for (const auto& track : tracks_)
        track->release(began);
}

}
