/*
 * Turns an export request and the probe of a clip into ffmpeg arguments. checked_request comes
 * first: it refuses what cannot be done and trims the rest, and the later functions rely on its
 * ranges. A pass then fixes size, rates and pictures per second, either near the source for saving
 * or worked back from a byte limit. export_arguments builds the filters and codecs from both,
 * copying the picture unchanged where it can. Nothing here runs ffmpeg or keeps state.
 */
#include "clips/editor/export_plan.h"

#include <algorithm>
#include <cmath>
#include <set>

#include <fmt/format.h>

namespace pexlo {

namespace {

// Below this a pass is taken to be too poor: 1920x1080 at 30 pictures a second asks for 0.06 * 30
// * 2,073,600, about 3,733 kbps.
constexpr double least_bits_per_pixel = 0.06;
constexpr std::string_view formats_of_mp4[] = {"h264", "hevc", "av1", "vp9", "mpeg4"};

// Clears the lowest bit, so 65x37 becomes 64x36.
PixelSize even(PixelSize size)
{
    return {size.width & ~1u, size.height & ~1u};
}

PixelSize kept_size(const ExportRequest& request, const ClipProbe& probe)
{
    return request.crop ? PixelSize{request.crop->w, request.crop->h} : PixelSize{probe.width, probe.height};
}

// Clamping before the cast keeps it in range; 59.94 between 24 and 60 gives 60.
std::uint32_t rounded_between(double value, double lowest, double highest)
{
    return static_cast<std::uint32_t>(std::clamp(std::round(value), lowest, highest));
}

// Its picture needs no encoding then.
bool keeps_whole_picture(const ExportRequest& request, const ClipProbe& probe)
{
    // Without encoding, a picture can only be cut at its key frames and cannot be cropped, so just
    // the whole clip qualifies, give or take 0.05 seconds at either end.
    return request.target == ExportTarget::Save && !request.crop && request.start < 0.05 &&
           probe.duration - request.end < 0.05 &&
           std::ranges::find(formats_of_mp4, probe.picture_format) != std::end(formats_of_mp4);
}

std::string picture_filters(const ExportRequest& request, const ClipProbe& probe, const ExportPass& pass,
                            EncoderKind kind)
{
    // The order matters: the crop is given in the source's pixels, so it comes before scaling, and
    // the fitting comes last because it must see the final size.
    std::string filters = "[0:v]";
    if (const auto& crop = request.crop)
        filters += fmt::format("crop={}:{}:{}:{},", crop->w, crop->h, crop->x, crop->y);
    // The half picture of slack leaves 59.94 alone when the pass says 60.
    if (probe.fps > 0 && std::abs(probe.fps - pass.fps) > 0.5)
        filters += fmt::format("fps={},", pass.fps);
    if (pass.scale)
        filters += fmt::format("scale={}:{}:flags=lanczos,", pass.scale->width, pass.scale->height);
    return filters + fit_for_encoder(pass.scale.value_or(kept_size(request, probe)), kind) + "[v]";
}

std::string sound_filters(const std::vector<TrackMix>& tracks)
{
    // Expects at least one track. A single one needs no mixer.
    if (tracks.size() == 1)
        return fmt::format("[0:a:{}]volume={:.3f}[a]", tracks[0].index, tracks[0].volume);
    std::string each, names;
    for (std::size_t i = 0; i < tracks.size(); ++i) {
        each += fmt::format("[0:a:{}]volume={:.3f}[t{}];", tracks[i].index, tracks[i].volume, i);
        names += fmt::format("[t{}]", i);
    }
    // normalize=0 keeps amix from turning each track down, so the chosen volumes hold. Two tracks
    // become [t0] and [t1], mixed into [a] for as long as the longest lasts.
    return fmt::format("{}{}amix=inputs={}:normalize=0:duration=longest[a]", each, names, tracks.size());
}

}

Result<ExportRequest> checked_request(ExportRequest request, const ClipProbe& probe)
{
    // The start is tested with a negated condition so that NaN, which fails every comparison, is
    // refused too. An infinite end is refused, not cut to the clip.
    if (!std::isfinite(request.end) || !(request.start >= 0 && request.start < request.end))
        return said("The end must come after the start.");
    // Cut before the length is measured, so that only what the clip really holds counts towards
    // the half second.
    request.end = std::min(request.end, probe.duration);
    if (request.end - request.start < 0.5)
        return said("A clip must be at least half a second.");
    if (auto& crop = request.crop) {
        // The sums are made in 64 bits, as a huge x plus w would wrap round in 32. Rounding to
        // even afterwards cannot leave the picture, since it only lowers numbers, and 16 stays 16.
        if (crop->w < 16 || crop->h < 16 || std::uint64_t{crop->x} + crop->w > probe.width ||
            std::uint64_t{crop->y} + crop->h > probe.height)
            return said("The part of the picture to keep is outside the picture.");
        *crop = {crop->x & ~1u, crop->y & ~1u, crop->w & ~1u, crop->h & ~1u};
    }
    if (request.tracks.size() > probe.audio.size())
        return said("There are more sound tracks in the request than in the clip.");
    for (auto& track : request.tracks) {
        if (track.index >= probe.audio.size())
            return said("That sound track is not in the clip.");
        // A volume that is no number becomes 1; others are held between silence and double.
        track.volume = std::isfinite(track.volume) ? std::clamp(track.volume, 0.0, 2.0) : 1;
    }
    return request;
}

// An empty list in the request means all the clip's tracks. A list whose tracks are all muted
// means silence, and the result is empty.
std::vector<TrackMix> heard_tracks(const ExportRequest& request, const ClipProbe& probe)
{
    auto tracks = request.tracks;
    if (tracks.empty())
        for (const auto& track : probe.audio)
            tracks.push_back({track.index});
    std::erase_if(tracks, [](const auto& track) { return track.mute || track.volume <= 0; });
    return tracks;
}

// How long the copy must at least become: up to the first end among the picture, the heard tracks
// and the request. An end of 0 is unknown and left out. With a picture that ends at 3, the part
// from 1 to 6 should give 2 seconds. The request's own end is always in the list, so it is never
// empty.
double least_length(const ExportRequest& request, const ClipProbe& probe)
{
    std::vector<double> ends{probe.picture_ends};
    for (const auto& track : heard_tracks(request, probe))
        ends.push_back(probe.audio[track.index].ends);
    std::erase(ends, 0);
    ends.push_back(request.end);
    return std::ranges::min(ends) - request.start;
}

std::uint32_t usual_fps(const ClipProbe& probe)
{
    // An unknown rate of 0 gives 30. A known one is held between 24 and 60, so 144 becomes 60 and
    // 15 becomes 24.
    return probe.fps >= 1 ? rounded_between(probe.fps, 24, 60) : 30;
}

ExportPass pass_for_saving(const ClipProbe& probe)
{
    // The video rate matters only if the picture has to be encoded; export_arguments ignores it
    // for a copied one.
    return {std::nullopt, std::clamp(probe.bitrateKbps, 6'000u, 40'000u), usual_fps(probe), 192};
}

ExportPass pass_for_size(const ExportRequest& request, const ClipProbe& probe, std::uint64_t bytes)
{
    auto seconds = std::max(request.end - request.start, 1.0);
    std::uint32_t audio = heard_tracks(request, probe).empty() ? 0 : seconds <= 120 ? 96 : 64;
    // Bytes to kilobits per second, with a tenth held back for what the rates do not count. Sound
    // is taken off, and at least 150 remain however long the part is.
    auto video = std::max(static_cast<double>(bytes) * 8 * 0.9 / 1000 / seconds - audio, 150.0);

    auto source = kept_size(request, probe);
    // Sorted from the highest down, with the source's own height once even if it is also in the
    // list. Heights above the source are dropped; a source below 240 lines leaves none and is
    // given 360.
    std::set<std::uint32_t, std::greater<>> heights{source.height, 1080, 900, 720, 540, 480, 360};
    std::erase_if(heights, [&](auto height) { return height < 240 || height > source.height; });
    if (heights.empty())
        heights = {360};
    auto source_fps = rounded_between(probe.fps, 1, 60);

    ExportPass pass{std::nullopt, static_cast<std::uint32_t>(video), 0, std::max(audio, 64u)};
    // Takes the first size and rate that the bits suffice for, giving up pictures before lines.
    // Sixty seconds leave 2,304 kbps: 1080 lines at 30 need 3,733 and 900 need 2,592, but 720 need
    // only 1,659.
    for (auto height : heights) {
        auto size =
            even({static_cast<std::uint32_t>(std::uint64_t{source.width} * height / source.height), height});
        // Left empty when nothing changes, so that no scale filter is added.
        pass.scale = size == even(source) ? std::nullopt : std::optional(size);
        for (auto fps : {source_fps, std::min(source_fps, 30u)})
            if (pass.fps = fps;
                1000 * video >= least_bits_per_pixel * fps * static_cast<double>(size.pixels()))
                return pass;
    }
    // Nothing was good enough, so the pass still holds the last try: the lowest height at no more
    // than 30 pictures a second.
    return pass;
}

std::string fit_for_encoder(PixelSize size, EncoderKind kind)
{
    // An odd size loses its last column or line; an even one only has its pixel format set.
    return (size == even(size) ? "format=" : "crop=trunc(iw/2)*2:trunc(ih/2)*2:0:0,format=") +
           Encoder::pixel_format(kind);
}

Arguments export_arguments(const Encoder& encoder, EncoderKind kind, const Path& clip, const ClipProbe& probe,
                           const ExportRequest& request, const ExportPass& pass)
{
    std::vector<std::string> graph;
    // Starts from a copied picture and no sound, and replaces either only where it is needed.
    Arguments picture{"-map", "0:v", "-c:v", "copy"}, sound{"-an"};
    if (!keeps_whole_picture(request, probe)) {
        graph.push_back(picture_filters(request, probe, pass, kind));
        picture = joined({{"-map", "[v]"}, encoder.video_arguments(kind, pass.video_kbps, pass.fps)});
    }
    if (auto tracks = heard_tracks(request, probe); !tracks.empty()) {
        graph.push_back(sound_filters(tracks));
        sound = {"-map", "[a]", "-c:a", "aac", "-b:a", fmt::format("{}k", pass.audio_kbps), "-ar", "48000"};
    }
    auto seconds = [](double time) { return fmt::format("{:.3f}", time); };
    // "-ss" and "-t" must stand before "-i" to apply to the input. The container and output path
    // are left out, since the caller adds them at the end.
    return joined(
        {{"-ss", seconds(request.start), "-t", seconds(request.end - request.start), "-i", clip.string()},
         graph.empty() ? Arguments{} : Arguments{"-filter_complex", fmt::format("{}", fmt::join(graph, ";"))},
         picture,
         sound,
         {"-movflags", "+faststart"}});
}

}
