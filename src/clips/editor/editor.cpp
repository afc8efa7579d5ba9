/*
 * Opens clips for cutting and writes new videos from them with ffmpeg. Opening probes a clip and
 * splits its sound into files for the page; exporting checks the request, plans a pass and encodes
 * into a new file; making a playable copy converts once and keeps the result under a name that
 * tells the clip's state. Exports and conversions both go through run, which reports progress and
 * refuses output that ends too early. One mutex guards the shared folder of split sound, the other
 * the making of playable copies.
 */
#include "clips/editor/editor.h"

#include <algorithm>
#include <cmath>

#include <fmt/format.h>

#include "clips/clip_folder.h"
#include "clips/editor/export_plan.h"
#include "files/file_name.h"
#include "platform/clipboard.h"

namespace pexlo {

namespace {

// The first is 20 million bytes, a little under 20 MiB. The second is 3 GiB, or 3,221,225,472
// bytes, which needs the 64-bit type before the shift.
constexpr std::uint64_t discord_limit = 20'000'000, copies_limit = std::uint64_t{3} << 30; // bytes
constexpr int most_passes = 3;
constexpr std::size_t most_markers = 64;
constexpr double longest_shortfall = 1; // seconds: the tracks of a whole video differ a little, too

// A file that is not there counts as 0 bytes, so callers can ask "is there something in it" with
// one comparison.
std::uint64_t size_of(const Path& file)
{
    return entry_at(file).value_or(FolderEntry{}).size;
}

std::vector<EditorMarker> markers_of(const Path& clip)
{
    // A sidecar that cannot be read or parsed gives no markers instead of a failure, so the clip
    // still opens.
    auto text = read_file(sidecar_path(clip), 1 << 20).value_or("");
    auto markers = from_json<Sidecar>(std::string_view(text)).value_or(Sidecar{}).markers;
    // Unusable times go before the list is cut to 64, so that they do not take the places of good
    // ones.
    std::erase_if(markers, [](const auto& marker) { return !std::isfinite(marker.at) || marker.at < 0; });
    markers.resize(std::min(markers.size(), most_markers));
    return markers;
}

// Beside a clip of Pexlo's own; never in another program's folder.
Path export_folder(const Path& output, const Path& clip)
{
    auto parent = clip.parent_path();
    // Compares whole path components: output "Videos/Pexlo" is the start of
    // "Videos/Pexlo/Drumlin", but not of "Videos/PexloOld".
    if (std::ranges::mismatch(output, parent).in1 == output.end())
        return parent;
    // Keeps the name of the foreign folder, so a clip from "Medal/Drumlin" is copied to "Drumlin"
    // below the output folder.
    auto name = sanitize_file_name(parent.filename().string());
    return output / (name.empty() ? "Desktop" : name);
}

Result<NewFile> begin_copy(const Path& output, const Path& clip, std::string_view label, const Path& notes)
{
    auto folder = export_folder(output, clip);
    if (!make_folder(folder))
        return said("The folder for the copy could not be made.");
    // The first attempt gives "Match (edit).mp4" and the second "Match (edit 2).mp4", so an
    // earlier copy is not overwritten.
    auto ending = [label](int attempt) {
        return attempt > 1 ? fmt::format(" ({} {}).mp4", label, attempt) : fmt::format(" ({}).mp4", label);
    };
    return NewFile::begin(folder, clip.stem().string(), ending, notes);
}

}

// Keeps references only, so the encoder, recorder and library must outlive the editor.
Editor::Editor(Core& core, Encoder& encoder, Recorder& recorder, ClipLibrary& library, const Path& folder)
    : core_(core)
    , encoder_(encoder)
    , recorder_(recorder)
    , library_(library)
    , copies_folder_(folder / "proxies")
{}

Result<EditorClip> Editor::open(const std::string& id)
{
    auto clip = TRY(find_for_editing(id));
    EditorClip opened{id, TRY(encoder_.probe(clip)), {}, markers_of(clip)};

    // Every opening empties and refills the same folder. Two at once would delete each other's
    // sound files.
    std::scoped_lock one_at_a_time(opening_);
    auto folder = recorder_.work_folder / "editor";
    // The split sound of the clip opened before is gone after this; the files serve one opened
    // clip at a time.
    discard(folder);
    // A page plays only a video's first track, so each of several gets a file of its own.
    bool several = opened.probe.audio.size() > 1;
    if (several && !make_folder(folder))
        return said("A folder for the sound could not be made.");
    for (const auto& [index, title, ends] : opened.probe.audio) {
        auto& track = opened.tracks.emplace_back(index, title);
        auto file = folder / fmt::format("track{}.m4a", index);
        // A track that cannot be split off stays in the list without a file, and the clip opens
        // all the same. The number in "0:a:N" counts the sound tracks alone, not all streams.
        if (several && encoder_.run({"-i", clip.string(), "-map", fmt::format("0:a:{}", index), "-vn", "-c:a",
                                     "aac", "-b:a", "128k", file.string()}))
            track.file = library_.register_file(file);
        else
            discard(file);
    }
    return opened;
}

Result<ExportResult> Editor::export_clip(const std::string& id, ExportRequest request)
{
    auto clip = TRY(find_for_editing(id));
    auto probe = TRY(encoder_.probe(clip));
    if (!probe.hasVideo)
        return said("Only a video can be edited.");
    // Must come before the pass is planned, since the length that decides the bit rate is only
    // right once the end has been cut to the clip.
    request = TRY(checked_request(std::move(request), probe));
    auto kind = TRY(encoder_.pick());
    bool for_discord = request.target == ExportTarget::Discord;
    // Begun only after the checks above, so a refused request leaves no file. Until keep() below
    // succeeds the copy counts as unfinished, and returning early gives it up.
    auto file = TRY(begin_copy(recorder_.output_folder(), clip, for_discord ? "discord" : "edit",
                               recorder_.unfinished_notes));
    auto pass = for_discord ? pass_for_size(request, probe, discord_limit) : pass_for_saving(probe);

    tell_progress(id, 0);
    // Saving leaves the loop after one pass. For Discord the same file is written again, up to
    // three times.
    for (int passes = 1;; ++passes) {
        auto arguments = export_arguments(encoder_, kind, clip, probe, request, pass);
        TRY(run(joined({arguments, {"-f", "mp4", file.path().string()}}), id, request, probe,
                "The copy could not be made"));
        auto size = size_of(file.path());
        if (!for_discord || size <= discord_limit)
            break;
        if (passes == most_passes)
            return said("It could not be made small enough for Discord. Try a shorter part.");
        // Scales the video rate by how far the file overshot, less 6 percent to spare: 72,000 kbps
        // that gave 25,000,000 bytes become 54,144. Multiplying first in 64 bits keeps the
        // precision, and size is above the limit here, so never zero.
        pass.video_kbps = static_cast<std::uint32_t>(discord_limit * pass.video_kbps * 94 / 100 / size);
    }
    // The final path is known only now, so registering and copying to the clipboard must wait for
    // it. A clipboard that refuses just leaves copied false.
    auto path = TRY(file.keep());
    bool copied = for_discord && core_.system.clipboard->copy_file(path);
    tell_progress(id, 1);
    return ExportResult{.id = library_.register_file(path),
                        .name = path.filename().string(),
                        .size = size_of(path),
                        .seconds = request.end - request.start,
                        .copied = copied};
}

Result<PlayableResult> Editor::make_playable(const std::string& id)
{
    auto clip = TRY(library_.find(id));
    TRY(encoder_.install_if_missing());
    if (!encoder_.is_installed())
        return said("The video program is not installed.");
    if (!make_folder(copies_folder_))
        return said("A folder for the copy could not be made.");
    auto now = entry_at(clip).value_or(FolderEntry{});
    // Time and size are part of the name, so a clip that has changed gets a new copy instead of
    // the old one.
    auto copy = copies_folder_ / fmt::format("{}-{}-{}.mp4", id, now.modified / 1000, now.size);

    // convert puts a file under this name only when it is finished, so any size above 0 means
    // ready, and no lock is needed to see that.
    bool cached = size_of(copy) > 0;
    if (!cached) {
        std::scoped_lock one_at_a_time(converting_);
        // Asked again under the lock, because another call may have made this very copy while this
        // one waited.
        cached = size_of(copy) > 0;
        if (!cached)
            TRY(convert(id, clip, copy));
    }
    return PlayableResult{library_.register_file(copy), cached};
}

Result<Path> Editor::find_for_editing(const std::string& id)
{
    if (!encoder_.is_installed())
        return said("The recorder is not installed.");
    return library_.find(id);
}

Result<> Editor::convert(const std::string& id, const Path& clip, const Path& copy)
{
    auto probe = TRY(encoder_.probe(clip));
    if (!probe.hasVideo)
        return said("That file has no picture.");
    // Twice the source's rate in bytes, as 250 is 2 * 1000 / 8: 600 seconds at 16,000 kbps give
    // 2,400,000,000. The cap keeps the subtraction below from wrapping under zero.
    auto estimate = std::min<double>(std::floor(probe.duration) * probe.bitrateKbps * 250, copies_limit);
    prune_folder_to_size(copies_folder_, copies_limit - static_cast<std::uint64_t>(estimate));
    auto kind = TRY(encoder_.pick());
    // Half as much again as the source, to make up for encoding twice: 16,000 becomes 24,000, and
    // the result stays within 6,000 and 30,000. A rate of 0 is unknown and gets 12,000.
    auto kbps = probe.bitrateKbps == 0 ? 12'000 : std::clamp(probe.bitrateKbps, 4'000u, 20'000u) * 3 / 2;

    // Written beside its final name and renamed at the end, so make_playable cannot take a
    // half-made copy for a ready one. "-f mp4" is needed because ".part" tells ffmpeg no format.
    auto part = Path(copy) += ".part";
    tell_progress(id, 0);
    // The question mark lets a clip without sound through. Only the first picture and the first
    // sound track are taken.
    auto result = run(joined({{"-i", clip.string(), "-map", "0:v:0", "-map", "0:a:0?"},
                              {"-vf", fit_for_encoder({probe.width, probe.height}, kind)},
                              encoder_.video_arguments(kind, kbps, usual_fps(probe)),
                              {"-c:a", "aac", "-b:a", "192k", "-movflags", "+faststart"},
                              {"-f", "mp4", part.string()}}),
                      id, {.end = probe.duration}, probe, "This clip could not be made playable");
    if (result && size_of(part) == 0)
        result = said("The copy came out empty.");
    // The rename runs only if all went well so far; after the comma its error alone decides the
    // branch.
    if (std::error_code error; result && (std::filesystem::rename(part, copy, error), error))
        result = said(error.message());
    if (result)
        tell_progress(id, 1);
    // Runs after success too, when the rename has already taken the file away.
    discard(part);
    return result;
}

void Editor::tell_progress(const std::string& id, double fraction)
{
    core_.emit(events::clips_progress, ClipProgress{id, std::clamp(fraction, 0.0, 1.0)});
}

Result<> Editor::run(const Arguments& arguments, const std::string& id, const ExportRequest& part,
                     const ClipProbe& probe, std::string_view wanted)
{
    // The last time that ffmpeg told, compared below with what the clip should give. A run can
    // succeed and still be short: of 10 expected seconds, 8.9 are refused and 9 pass.
    double done = 0;
    auto run = encoder_.run(arguments, {.on_progress = [&](double now) {
                                done = now;
                                tell_progress(id, done / (part.end - part.start));
                            }});
    if (!run)
        return failure_for_person(wanted, run.error());
    // Where a file was cut off between two pictures, ffmpeg takes that for its end. Which track's end it
    // tells depends on its version.
    if (done < least_length(part, probe) - longest_shortfall)
        return said("That video ends too early.");
    return {};
}

}
