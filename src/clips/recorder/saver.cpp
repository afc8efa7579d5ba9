#include "clips/recorder/saver.h"

#include <algorithm>
#include <cmath>

#include <fmt/chrono.h>

#include "base/kept_record.h"
#include "clips/clip_folder.h"
#include "clips/library/clip_files.h"
#include "clips/library/thumbnails.h"
#include "clips/recorder/recording.h"
#include "clips/recorder/segments.h"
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

constexpr Milliseconds between_clips{1500}, between_screenshots{800};
constexpr Milliseconds after_a_moment = Seconds(3); // until its last segment is complete
constexpr double uncut_excess = 1.2;                // seconds

auto just_done()
{
    return said("That was just done.");
}

auto busy()
{
    return said("Another clip is being made.");
}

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

Result<ReservedFile> reserve_dated(const Path& folder, std::string_view title, std::time_t now,
                                   std::string_view extension)
{
    auto time = fmt::format("{:%Y-%m-%d %H-%M-%S}", fmt::localtime(now));
    return ReservedFile::reserve(folder, safe_name(title, "Pexlo"), [&](int attempt) {
        return fmt::format(" {}{}.{}", time, attempt > 1 ? fmt::format(" ({})", attempt) : "", extension);
    });
}

NewClip record_of(const Path& file, std::string game, std::string kind, double seconds)
{
    auto entry = entry_at(file).value_or(FolderEntry{});
    return {clip_id(file.string()),
            file.filename().string(),
            std::move(game),
            std::move(kind),
            seconds,
            entry.size};
}

// ffmpeg reads the segments as one file, by their bare names: a path could hold the sign that separates them.
Arguments join_arguments(const Segments& segments, const std::vector<std::string>& tracks, const Path& output)
{
    std::string input;
    for (const auto& segment : segments)
        input += (input.empty() ? "concat:" : "|") + segment.name;
    Arguments names;
    for (std::size_t i = 0; i < tracks.size(); ++i)
        names = joined({names, {fmt::format("-metadata:s:a:{}", i), "handler_name=" + tracks[i]}});
    return joined({{"-fflags", "+discardcorrupt", "-i", input, "-map", "0", "-c", "copy"},
                   {"-bsf:a", "aac_adtstoasc", "-movflags", "+faststart"},
                   names,
                   {output.string()}});
}

bool move_file(const Path& from, const Path& to)
{
    std::error_code error;
    if (std::filesystem::rename(from, to, error); !error)
        return true;
    return std::filesystem::copy_file(from, to, std::filesystem::copy_options::overwrite_existing, error);
}

}

Result<NewClip> Saver::save_clip()
{
    TRY(accept_request(between_clips));
    bool announced = recorder_.is_recording();
    if (announced) {
        play(Tone::Clip);
        show({of_clips.kind, of_clips.done, "Saving…"});
    }
    auto saved = join_clip({game(), "", Seconds(recorder_.settings().seconds)});
    if (saved && !announced)
        play(Tone::Clip);
    return conclude(of_clips, saved);
}

Result<NewClip> Saver::save_screenshot()
{
    if (core_.modules->is_installed("clips") && !encoder_.is_installed())
        return conclude(of_screenshots, said("The recorder is not installed."));
    TRY(accept_request(between_screenshots));
    // The note waits until the picture is taken, or it would be in it.
    play(Tone::Shot);
    return conclude(of_screenshots, take_screenshot());
}

bool Saver::mark_moment(Moment moment)
{
    if (!core_.modules->is_installed("clips") || !recorder_.is_recording() || moment.importance <= 2)
        return false;
    moment.at = std::clamp<std::int64_t>(moment.at, 0, core_.clock->unix_millis());
    moment.before = std::clamp<Milliseconds>(moment.before, {}, Seconds(120));
    moment.after = std::clamp<Milliseconds>(moment.after, {}, Seconds(60));
    core_.run([this, moment = std::move(moment)] { save_moment(moment); });
    return true;
}

Result<> Saver::accept_request(Milliseconds pause)
{
    if (!core_.modules->is_installed("clips"))
        return just_done();
    auto now = core_.clock->uptime();
    auto last = last_request_.lock();
    if (*last && now - **last < pause)
        return just_done();
    *last = now;
    return {};
}

Result<Saver::Saved> Saver::join_clip(const ClipWish& wish)
{
    std::unique_lock one_at_a_time(joining_, std::try_to_lock);
    if (!one_at_a_time)
        return busy();
    auto running = recorder_.status().running;
    if (!running || !running->has_begun)
        return said("Recording is not running.");
    auto all = list_segments(recorder_.buffer_folder);
    auto segments = wish.end ? segments_around(std::move(all), *wish.end, wish.length)
                             : recent_segments(std::move(all), core_.clock->unix_millis(), wish.length);
    if (segments.empty())
        return said("Nothing has been recorded yet.");

    auto folder =
        TRY(made_folder(recorder_.output_folder(), wish.game, "The folder for clips could not be made."));
    auto file = TRY(reserve_dated(folder, wish.title, core_.clock->unix_seconds(), "mp4"));
    auto whole = TRY(ReservedFile::reserve(recorder_.work_folder, "clip-joined",
                                           [](int attempt) { return fmt::format("-{}.mp4", attempt); }));
    if (auto run =
            encoder_.run(join_arguments(segments, running->tracks, whole.path()), {recorder_.buffer_folder});
        !run) {
        // A recording that fails meanwhile takes its pieces along.
        auto stopped = recorder_.status().error;
        return said(stopped.value_or("The pieces could not be joined: " + run.error().message()));
    }

    auto wanted = static_cast<double>(wish.length.count());
    auto probe = encoder_.probe(whole.path());
    auto length = probe ? probe->duration : wanted;
    if (length > wanted + uncut_excess) {
        auto run = encoder_.run({"-ss", fmt::format("{:.3f}", length - wanted), "-i", whole.path().string(),
                                 "-map", "0", "-c", "copy", "-movflags", "+faststart", file.path().string()});
        if (!run)
            return said("The clip could not be cut: " + run.error().message());
        length = wanted;
    } else if (!move_file(whole.path(), file.path())) {
        return said("The clip could not be saved.");
    }
    auto path = file.keep();
    auto overhang = wish.end ? static_cast<double>(segments.back().modified - *wish.end) / 1000 : 0;
    return Saved{record_of(path, wish.game, "video", length), path, std::max(overhang, 0.0)};
}

Result<Saver::Saved> Saver::take_screenshot()
{
    auto not_captured = [](const Error& why) {
        return said("The screen could not be captured: " + why.message());
    };
    auto monitor = recorded_monitor(*core_.system.screens, recorder_.settings().monitor);
    if (!monitor)
        return not_captured(monitor.error());
    auto playing = game();
    auto folder =
        TRY(made_folder(recorder_.output_folder(), playing, "The folder for screenshots could not be made."));
    auto file = TRY(reserve_dated(folder, "", core_.clock->unix_seconds(), "png"));
    auto run = encoder_.run(joined({screen_input(core_.system, *monitor, 30, false),
                                    {"-frames:v", "1", "-update", "1", file.path().string()}}));
    if (!run)
        return not_captured(run.error());
    show({of_screenshots.kind, of_screenshots.done, "Saving…"});
    auto path = file.keep();
    return Saved{record_of(path, playing, "image", 0), path};
}

void Saver::save_moment(const Moment& moment)
{
    auto end = moment.at + moment.after.count();
    if (!core_.clock->wait(Milliseconds(end - core_.clock->unix_millis()) + after_a_moment))
        return;
    ClipWish wish{moment.game, moment.title,
                  std::max(std::chrono::ceil<Seconds>(moment.before + moment.after), Seconds(2)), end};
    auto saved = join_clip(wish);
    if (!saved && saved.error() == busy().error() && core_.clock->wait(Seconds(3)))
        saved = join_clip(wish);
    if (!saved)
        return show({"problem", of_clips.failed, saved.error().message()});

    auto at = saved->clip.seconds - std::chrono::duration<double>(moment.after).count() - saved->overhang;
    EditorMarker marker{std::round(std::max(at, 0.0) * 10) / 10, moment.title};
    save_record(sidecar_path(saved->path), MomentSidecar{moment.game, {marker}, moment.key, moment.title});
    play(Tone::Clip);
    show_saved(*saved, {of_clips.kind, moment.title,
                        fmt::format("Clipped by Pexlo · {} s", std::lround(saved->clip.seconds))});
}

Result<NewClip> Saver::conclude(const Wording& wording, const Result<Saved>& saved)
{
    if (!saved) {
        show({"problem", wording.failed, saved.error().message()});
        return std::unexpected(saved.error());
    }
    const auto& clip = saved->clip;
    auto length = clip.kind == "video" ? fmt::format("{} s · ", std::lround(clip.seconds)) : "";
    show_saved(*saved, {wording.kind, wording.done, length + (clip.game.empty() ? "Desktop" : clip.game)});
    return clip;
}

void Saver::show_saved(const Saved& saved, ClipToast content)
{
    core_.emit("clips:new", saved.clip);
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
