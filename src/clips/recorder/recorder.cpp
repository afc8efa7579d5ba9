/*
 * Decides twice a second whether there should be a recording, and starts, trims, replaces or ends
 * it. All of that happens in pass(), on the one thread that begin() starts. Other threads reach it
 * through the guarded settings and wake(), which rings the bell and lifts the pause after a
 * failure. What they may see of the recording is copied out by publish() into status_ and film_,
 * so they don't touch recording_ itself.
 */
#include "clips/recorder/recorder.h"

#include <algorithm>

#include "api/client.h"
#include "base/kept_record.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "clips/clip_folder.h"
#include "clips/encoder/reports.h"
#include "clips/recorder/recording.h"
#include "clips/recorder/settings.h"
#include "core/app_state.h"
#include "modules/modules.h"
#include "platform/folders.h"

namespace pexlo {

namespace {

constexpr Milliseconds between_passes{500};
constexpr Milliseconds young = Seconds(20), healthy = Seconds(60); // of a recording
constexpr Seconds kept_beyond_a_clip{16};

}

Recorder::Recorder(Core& core, Encoder& encoder, const Path& folder)
    : work_folder(folder / "tmp")
    , unfinished_notes(folder / "unfinished")
    , core_(core)
    , encoder_(encoder)
    , films_folder_(folder / "buffer")
    , settings_file_(folder / "recorder.json")
    , settings_(within_bounds(load_record<RecorderSettings>(settings_file_)))
{
    encoder.install_ended.listen([this] { wake(); });
}

Recorder::~Recorder() = default;

void Recorder::begin()
{
    core_.run([this] {
        name_thread("pexlo-recorder");
        // Earlier versions kept only its number.
        if (auto kept = settings(); kept.monitor > 0 && kept.monitorName.empty())
            (void)change_settings(kept);
        NewFile::discard_unfinished(unfinished_notes);
        discard(films_folder_);
        discard(work_folder);
        do
            pass();
        while (core_.clock->wait(settings().enabled ? between_passes : Hours(1), bell_) !=
               Clock::Woke::Stopping);
        // The recording goes first, because its ffmpeg writes into the folders that are discarded
        // next.
        recording_.reset();
        discard(films_folder_);
        discard(work_folder);
    });
}

Result<> Recorder::change_settings(RecorderSettings settings)
{
    settings = TRY(checked_settings(std::move(settings)));
    // The name is taken from what was kept, not from the caller, who may know just the number. It
    // is looked up anew when the number changes or no name was kept. The primary monitor gets an
    // empty name, and so does a number past the end; such settings go by the number alone.
    auto before = this->settings();
    settings.monitorName = before.monitorName;
    if (settings.monitor != before.monitor || before.monitorName.empty()) {
        auto monitors = core_.system.screens->monitors();
        bool is_other = settings.monitor < monitors.size() && !monitors[settings.monitor].primary;
        settings.monitorName = is_other ? monitors[settings.monitor].name : "";
    }
    {
        // Held over both steps, so that of two changes at once the later one is also what the file
        // ends up with.
        std::scoped_lock one_at_a_time(saving_settings_);
        settings_.set(settings);
        (void)save_record(settings_file_, settings, JsonWriter::Layout::Indented);
    }
    settings_changed.emit();
    wake();
    return {};
}

RecorderSettings Recorder::settings_by_now()
{
    auto monitors = core_.system.screens->monitors();
    return settings_.with([&](RecorderSettings& settings) {
        // When the named monitor is unplugged, this number is one past the last. A page that sends
        // it back unchanged leaves the name alone, so the monitor is found again once it returns.
        settings.monitor = monitor_number(monitors, settings);
        return settings;
    });
}

Path Recorder::output_folder() const
{
    auto chosen = settings().folder;
    const auto& folders = *core_.system.folders;
    // A clip's id is made of its path, so that must always be spelled alike.
    auto folder = (chosen.empty() ? folders.videos() / "Pexlo" : folders.home() / chosen).lexically_normal();
    return folder.has_filename() ? folder : folder.parent_path();
}

Hold Recorder::keep_a_minute()
{
    ++minute_keepers_;
    return Hold([this] { --minute_keepers_; });
}

void Recorder::pass()
{
    if (try_at_once_.exchange(false))
        next_try_ = {};
    auto now = settings();
    bool wanted = is_wanted(now);
    if (recording_ && (!wanted || recording_->is_outdated(now)))
        recording_.reset();
    if (recording_)
        watch_recording(now);
    if (wanted && !recording_ && core_.clock->uptime() >= next_try_) {
        // Shows that the old recording is gone before the new one holds this thread up.
        publish(); // starting may take a while
        start_recording(now);
    }
    publish();
    passed.emit();
}

bool Recorder::is_wanted(const RecorderSettings& settings) const
{
    // Without an account there is no page that could switch it off, and what it holds is not the next one's.
    return settings.enabled && core_.api->has_token() &&
           (settings.when == RecordWhen::Always || core_.app->playing.copy()) &&
           core_.modules->is_installed("clips") && encoder_.is_installed();
}

void Recorder::watch_recording(const RecorderSettings& settings)
{
    if (auto reason = recording_->watch()) {
        note_failure("The recording stopped: " + std::string(first_chars(*reason, 240)));
        // note_failure() has already counted this one, so 2 means the second failure in a row. A
        // full disk is not the encoder's fault.
        if (recording_->age() < young && failures_ >= 2 && settings.encoder == EncoderPreference::Auto &&
            reason != disk_is_full)
            encoder_.give_up(recording_->kind());
        recording_.reset();
        return;
    }
    if (recording_->has_begun() && recording_->age() > healthy)
        failures_ = 0;
    // With 10 seconds set, 26 are kept; while a minute is asked for, 76. They are counted back
    // from the film's end where the encoder lags behind the clock, or the lag would eat into what
    // a clip needs.
    auto kept = std::max(Seconds(settings.seconds), Seconds(minute_keepers_ > 0 ? 60 : 0));
    auto& film = *recording_->film();
    film.forget_before(std::min(core_.clock->unix_millis(), film.reaches()) -
                       Milliseconds(kept + kept_beyond_a_clip).count());
}

void Recorder::start_recording(const RecorderSettings& settings)
{
    // Each into a folder of its own: the last one's film may still be needed.
    auto started = Recording::start(core_, encoder_, settings, films_folder_ / std::to_string(++recordings_));
    if (!started)
        return note_failure(started.error().message());
    recording_ = *std::move(started);
    // failures_ stays as it is: starting proves little, and watch_recording() clears the count
    // after a minute of running.
    error_.reset();
}

void Recorder::note_failure(std::string sentence)
{
    error_ = std::move(sentence);
    // The pause doubles with each failure in a row: 10, 20, 40, 80 and 160 seconds, then 300. The
    // shift stops growing at 6, however high the count goes.
    next_try_ = core_.clock->uptime() + Seconds(std::min(5 << std::min(++failures_, 6u), 300));
}

void Recorder::publish()
{
    Status status{.error = error_};
    if (recording_)
        status.running = {recording_->has_begun(), recording_->kind(), recording_->film()->tracks};
    film_.set(recording_ && recording_->has_begun() ? recording_->film() : nullptr);
    if (status_.exchange(status) != status)
        core_.emit(events::clips_recorder);
}

void Recorder::wake()
{
    // Set before the bell rings, so that the pass it wakes finds it.
    try_at_once_ = true;
    core_.clock->ring(bell_);
}

}
