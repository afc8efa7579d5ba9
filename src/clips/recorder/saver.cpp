/*
 * Makes a clip by having ffmpeg join pieces of the recorder's film, and a screenshot by a short
 * ffmpeg run of its own on the monitor. Both become files in a folder named after the game, and
 * are kept only once ffmpeg has succeeded. A clip on request fixes its stretch of film first, then
 * waits until the last picture is written, joins, and ends in conclude(); a moment brings its
 * stretch along and gets a marker file too. Toasts and screenshots share the lock notes_, so that
 * no note gets into a picture. A count of running saves lets finish() wait for them at the
 * program's end.
 */
#include "clips/recorder/saver.h"

#include <algorithm>
#include <cmath>

#include <fmt/chrono.h>

#include "base/kept_record.h"
#include "clips/clip_folder.h"
#include "clips/library/clip_files.h"
#include "clips/library/thumbnails.h"
#include "clips/recorder/recording.h"
#include "core/app_state.h"
#include "files/file_name.h"
#include "modules/modules.h"
#include "windows/toasts.h"

namespace pexlo {

struct Saver::Wording {
    const char *kind, *done, *failed;
};
const Saver::Wording Saver::of_clips{"clip", "Clipped by Pexlo", "No clip"};
const Saver::Wording Saver::of_screenshots{"shot", "Screenshot taken by Pexlo", "No screenshot"};

namespace {

// Both are measured from the same last_request_, whichever kind that was: 1000 ms after a clip a
// screenshot is accepted, but 1000 ms after a screenshot a clip is refused.
constexpr Milliseconds between_clips{1500}, between_screenshots{800};
constexpr Milliseconds longest_lag = Seconds(3), between_looks{50}, longest_end = Seconds(8);

auto just_done()
{
    return said("That was just done.");
}

// A title of which nothing is left after cleaning gets the other name, so a file name never begins
// with its date alone.
std::string safe_name(std::string_view title, std::string_view otherwise)
{
    auto name = sanitize_file_name(title);
    return name.empty() ? std::string(otherwise) : name;
}

Result<Path> made_folder(const Path& output, std::string_view game, const char* otherwise)
{
    auto folder = output / safe_name(game, "Desktop");
    if (!make_folder(folder))
        return said(otherwise);
    return folder;
}

Result<NewFile> begin_dated(const Path& folder, std::string_view title, std::time_t now,
                            std::string extension, const Path& notes)
{
    auto time = fmt::format("{:%Y-%m-%d %H-%M-%S}", fmt::localtime(now));
    // The first attempt ends in the time and the extension, the second has " (2)" between them, so
    // two files of the same second can stand side by side. The time has hyphens because Windows
    // allows no colon in a file name.
    auto ending = [=](int attempt) {
        return fmt::format(" {}{}.{}", time, attempt > 1 ? fmt::format(" ({})", attempt) : "", extension);
    };
    return NewFile::begin(folder, safe_name(title, "Pexlo"), ending, notes);
}

// The id comes from the path, so this needs the one that keep() gave. A file whose entry cannot be
// read still gets a record, with the default size.
NewClip record_of(const Path& file, std::string game, std::string kind, double seconds)
{
    auto entry = entry_at(file).value_or(FolderEntry{});
    return {.id = clip_id(file.string()),
            .name = file.filename().string(),
            .game = std::move(game),
            .kind = std::move(kind),
            .seconds = seconds,
            .size = entry.size};
}

std::string in_seconds(std::int64_t milliseconds)
{
    return fmt::format("{:.3f}", static_cast<double>(milliseconds) / 1000);
}

// ffmpeg reads the pieces as one file, by their bare names: a path could hold the sign that separates them.
Arguments join_arguments(const Film::Scene& scene, std::int64_t from, std::int64_t until,
                         const std::vector<std::string>& tracks)
{
    // The names go by position, so the tracks must be in the order of the film's sounds. As for
    // the offset below: with pieces that begin at 10,000 and a clip from 11,500 it is -1.500,
    // which puts what lies 1.5 s into the pieces at 0 of the clip.
    Arguments names;
    for (std::size_t i = 0; i < tracks.size(); ++i)
        names = joined({names, {fmt::format("-metadata:s:a:{}", i), "handler_name=" + tracks[i]}});
    // What comes before the clip's first picture gets a time below 0. It is kept, for that picture is made
    // of it, and players pass over it. Not so with sound: the page's engine refuses a video whose first sound
    // begins before 0 and ends after it.
    return joined({{"-fflags", "+discardcorrupt", "-itsoffset", in_seconds(scene.begins - from)},
                   {"-i", fmt::format("concat:{}", fmt::join(scene.pieces, "|"))},
                   {"-t", in_seconds(until - from), "-map", "0", "-c", "copy"},
                   {"-copypriorss:v", "1", "-copypriorss:a", "0"},
                   {"-bsf:a", "aac_adtstoasc", "-movflags", "+faststart"},
                   names,
                   {"-f", "mp4"}});
}

}

Result<NewClip> Saver::save_clip()
{
    // Held until the method returns, by whichever way, so that finish() also waits for the note
    // and its picture.
    auto saving = note_saving();
    // A refusal here returns without a note or a tone; the later ones go through conclude(), which
    // shows them.
    TRY(accept_request(between_clips));
    auto film = recorder_.film();
    if (!film)
        return conclude(of_clips, said("Recording is not running."));
    // Taken before anything that waits, so the clip ends at the key press and not when ffmpeg gets
    // to it. It also holds on to the film from its beginning on, which must last until the pieces
    // are joined.
    WantedScene scene(film, core_.clock->unix_millis(), Seconds(recorder_.settings().seconds));
    play(Tone::Clip);
    show({.kind = of_clips.kind, .title = of_clips.done, .detail = "Saving…"});
    // Tried and not waited for: a second request is refused at once instead of queueing behind a
    // slow one.
    std::unique_lock one_at_a_time(joining_, std::try_to_lock);
    if (!one_at_a_time)
        return conclude(of_clips, said("Another clip is being made."));
    await_picture(*film, scene.until);
    // As long as it was asked for, also where it has to end earlier.
    auto from = std::min(scene.from, film->reaches() - (scene.until - scene.from));
    // With 30 s wanted until 100,000 and a film that reaches 98,000, from is 68,000 instead of
    // 70,000. The end stays at 100,000, so join_clip() finds the 2 s that are missing and
    // conclude() can tell of them.
    auto saved = join_clip(scene, from, game(), "");
    one_at_a_time.unlock(); // on a busy PC the note's picture takes so long that the key is pressed again
    return conclude(of_clips, saved);
}

Result<NewClip> Saver::save_screenshot()
{
    auto saving = note_saving();
    // Looked at before accept_request(), so that a screenshot which cannot be taken does not use
    // up the pause.
    if (core_.modules->is_installed("clips") && !encoder_.is_installed())
        return conclude(of_screenshots, said("The recorder is not installed."));
    TRY(accept_request(between_screenshots));
    // The note waits until the picture is taken, or it would be in it.
    play(Tone::Shot);
    return conclude(of_screenshots, take_screenshot());
}

// Nobody pressed a key for this, so it passes by accept_request() and does not take joining_. The
// caller makes the scene, which keeps the pieces from being removed while the moment waits for its
// turn. A failure ends as a note, as there is no result to return.
void Saver::save_moment(const Moment& moment, const WantedScene& scene)
{
    auto saving = note_saving();
    await_picture(*scene.film, scene.until);
    auto saved = join_clip(scene, scene.from, moment.game, moment.title);
    if (!saved)
        return show({.kind = "problem", .title = of_clips.failed, .detail = saved.error().message()});

    // Counted from where the clip really begins, which may be later than the scene asked for. A
    // moment at 105,000 in a clip from 92,655 is at 12.345 s, and the marker says 12.3; one from
    // before the clip is put at 0.
    auto at = static_cast<double>(moment.at - saved->began) / 1000;
    EditorMarker marker{.at = std::round(std::max(at, 0.0) * 10) / 10, .title = moment.title};
    (void)save_record(
        sidecar_path(saved->path),
        MomentSidecar{.game = moment.game, .markers = {marker}, .moment = moment.key, .title = moment.title});
    // Only now, after the marker file was written, does show_saved() announce the clip to the
    // page.
    play(Tone::Clip);
    show_saved(*saved, {.kind = of_clips.kind,
                        .title = moment.title,
                        .detail = fmt::format("Clipped by Pexlo · {} s", std::lround(saved->clip.seconds))});
}

// Returns at once when nothing is being saved, and after 8 s even if something still is.
void Saver::finish()
{
    std::unique_lock lock(mutex_);
    saved_.wait_for(lock, longest_end, [this] { return saving_ == 0; });
}

// The count goes down when the Hold goes, so the caller must keep it in a variable for as long as
// it saves. It points to this Saver and must not outlive it.
Hold Saver::note_saving()
{
    std::scoped_lock lock(mutex_);
    ++saving_;
    return Hold([this] {
        std::scoped_lock lock(mutex_);
        --saving_;
        saved_.notify_all();
    });
}

Result<> Saver::accept_request(Milliseconds pause)
{
    if (!core_.modules->is_installed("clips"))
        return just_done();
    auto now = core_.clock->uptime();
    // The lock spans the comparison and the new time, so of two requests at the same moment only
    // one passes. A refused one leaves the time as it was, and holding the key down does not
    // lengthen the pause.
    auto last = last_request_.lock();
    if (*last && now - **last < pause)
        return just_done();
    *last = now;
    return {};
}

Result<Saver::Saved> Saver::join_clip(const WantedScene& wanted, std::int64_t from, const std::string& game,
                                      std::string_view title)
{
    const auto& film = *wanted.film;
    auto scene = film.scene(from, wanted.until);
    if (scene.pieces.empty())
        return said(film.has_ended() ? "The recording ended before that."
                                     : "The PC was too busy to record that.");
    // A film that began later than wanted gives a shorter clip: wanted from 70,000 with pieces
    // from 75,000, it starts at 75,000. Otherwise it would open with 5 s of nothing.
    from = std::max(from, scene.begins);

    auto folder =
        TRY(made_folder(recorder_.output_folder(), game, "The folder for clips could not be made."));
    auto file =
        TRY(begin_dated(folder, title, core_.clock->unix_seconds(), "mp4", recorder_.unfinished_notes));
    auto arguments = join_arguments(scene, from, wanted.until, film.tracks);
    // Run in the film's folder, for the pieces are given by bare names.
    if (auto run = encoder_.run(joined({arguments, {file.path().string()}}), {.folder = film.folder}); !run)
        return failure_for_person("The clip could not be saved", run.error());

    // The smaller of what was asked for and what the file holds: 32,000 ms asked and 30.0 s found
    // leave 2,000 missing. A file that is a little longer counts as complete, so missing is never
    // negative. Without a probe the asked length stands and nothing counts as missing.
    auto length = Milliseconds(wanted.until - from);
    if (auto probe = encoder_.probe(file.path()))
        length = std::min(length, Milliseconds(std::llround(probe->duration * 1000)));
    auto path = TRY(file.keep());
    return Saved{record_of(path, game, "video", std::chrono::duration<double>(length).count()), path, from,
                 Milliseconds(wanted.until - from) - length};
}

// On a busy PC, what was on the screen is written a good while later.
void Saver::await_picture(const Film& film, std::int64_t time)
{
    // Asks for everything from the last wanted millisecond on. No piece means not yet, and a
    // second one means that the first is finished. A single piece may still be growing, so its
    // length is measured: one from 98,000 with 2.0 s in it reaches 100,000.
    auto came = [&] {
        auto [begins, pieces] = film.scene(time - 1, INT64_MAX);
        if (pieces.size() != 1)
            return !pieces.empty();
        auto probe = encoder_.probe(film.folder / pieces.front());
        return probe && begins + std::llround(probe->duration * 1000) >= time;
    };
    // After this the caller goes on with what there is; a late picture makes a clip shorter, not
    // impossible.
    auto deadline = core_.clock->uptime() + longest_lag;
    while (!film.has_ended() && !came() && core_.clock->uptime() < deadline)
        if (!core_.clock->wait(between_looks))
            return;
}

Result<Saver::Saved> Saver::take_screenshot()
{
    auto not_captured = [](const Error& why) {
        return failure_for_person("The screen could not be captured", why);
    };
    auto monitor = recorded_monitor(*core_.system.screens, recorder_.settings());
    if (!monitor)
        return not_captured(monitor.error());
    auto playing = game();
    auto folder =
        TRY(made_folder(recorder_.output_folder(), playing, "The folder for screenshots could not be made."));
    auto file = TRY(begin_dated(folder, "", core_.clock->unix_seconds(), "png", recorder_.unfinished_notes));
    // show() needs this lock for itself alone, so from here to the unlock no new note can come up.
    // Screenshots only share it and do not hold each other up. It has to be taken before the old
    // note is closed, or a new one could slip in between.
    std::shared_lock no_notes(notes_);
    core_.toasts->close_clip(); // the last one's may still be there
    auto run = encoder_.run(joined({screen_input(core_.system, *monitor, 30, false),
                                    {"-frames:v", "1", "-c:v", "png", "-f", "image2", "-update", "1"},
                                    {file.path().string()}}));
    // Must come before show() below, which would otherwise wait forever for the lock that this
    // very thread holds.
    no_notes.unlock();
    if (!run)
        return not_captured(run.error());
    auto path = TRY(file.keep()); // first: the note may wait for other screenshots
    show({.kind = of_screenshots.kind, .title = of_screenshots.done, .detail = "Saving…"});
    return Saved{record_of(path, playing, "image", 0), path};
}

Result<NewClip> Saver::conclude(const Wording& wording, const Result<Saved>& saved)
{
    if (!saved) {
        show({.kind = "problem", .title = wording.failed, .detail = saved.error().message()});
        return std::unexpected(saved.error());
    }
    const auto& clip = saved->clip;
    auto length = clip.kind == "video" ? fmt::format("{} s · ", std::lround(clip.seconds)) : "";
    auto detail = length + (clip.game.empty() ? "Desktop" : clip.game);
    // Less than a second goes unmentioned, and the rest is cut to whole seconds: 2,600 ms are told
    // as 2 s. This takes the place of the length and the game.
    if (saved->missing >= Seconds(1))
        detail = fmt::format("The PC was too busy to record the last {} s.", saved->missing / Seconds(1));
    show_saved(*saved, {.kind = wording.kind, .title = wording.done, .detail = detail});
    return clip;
}

void Saver::show_saved(const Saved& saved, ClipToast content)
{
    // Before the look at the popup setting, as the page must hear of the clip also when no notes
    // are wanted.
    core_.emit(events::clips_new, saved.clip);
    if (!recorder_.settings().popup)
        return;
    if (auto picture = make_thumbnail(encoder_, saved.path, 240))
        content.thumb = to_data_url("image/jpeg", *picture);
    show(std::move(content));
}

void Saver::show(ClipToast content)
{
    if (!recorder_.settings().popup)
        return;
    // Waits while a screenshot is being taken, so no caller may hold notes_. The content is set
    // before the window is shown, which then has the new one to display.
    std::scoped_lock lock(notes_);
    toast.set(std::move(content));
    core_.toasts->show_clip();
}

void Saver::play(Tone tone)
{
    if (recorder_.settings().sound)
        play_tone(*core_.system.sound, tone);
}

std::string Saver::game() const
{
    auto playing = core_.app->playing.copy();
    return playing ? playing->name : "";
}

}
