/*
 * Has ffmpeg make small JPEGs of clips and keeps them in a folder. A kept picture's name holds the
 * clip's id, its time of change and the width, so a changed file is given a new picture without
 * anything having to be cleared. Where a program has left a picture of its own near the clip, that
 * is used before the video or after the image.
 */
#include "clips/library/thumbnails.h"

#include <fmt/format.h>

#include "base/folder.h"
#include "clips/library/clip_files.h"

namespace pexlo {

namespace {

// Some programs keep a picture of each of their clips.
std::optional<Path> picture_nearby(const Path& clip)
{
    auto folder = clip.parent_path();
    // Looks beside the clip and in three folders above: for "Medal/Drumlin/Match.mp4" the second
    // step finds "Medal/Thumbnails/Match.jpg".
    for (int level = 0; level < 4; ++level, folder = folder.parent_path()) {
        auto picture = (folder / "Thumbnails" / clip.stem()).replace_extension("jpg");
        if (std::error_code error; std::filesystem::is_regular_file(picture, error))
            return picture;
    }
    return std::nullopt;
}

}

std::optional<Bytes> make_thumbnail(Encoder& encoder, const Path& file, int width)
{
    // A JPEG's colours are always BT.601's.
    auto scale = fmt::format("scale='min({},iw)':-2:out_color_matrix=bt601", width);
    // Input options must stand before "-i", as ffmpeg applies options to the file that follows
    // them. An empty output counts as a failure, which is what lets the caller try another way.
    auto grab = [&](const Arguments& input, const std::string& filters) -> std::optional<Bytes> {
        auto jpeg = encoder.run(joined({{"-threads", "1"},
                                        input,
                                        {"-i", file.string(), "-frames:v", "1", "-vf", filters, "-q:v", "4"},
                                        {"-c:v", "mjpeg", "-f", "image2pipe", "pipe:1"}}));
        return jpeg && !jpeg->empty() ? std::optional(*std::move(jpeg)) : std::nullopt;
    };
    // Unless it is told not to, ffmpeg takes a "%d" in a picture's path for a series.
    if (auto type = clip_content_type(file.filename().string()); type.starts_with("image/"))
        return grab(type == "image/gif" ? Arguments{"-f", "gif"}
                                        : Arguments{"-f", "image2", "-pattern_type", "none"},
                    scale + ",format=gbrap,premultiply=inplace=1");
    // A video shorter than a second has no frame there, so its beginning is tried next.
    auto jpeg = grab({"-ss", "1"}, scale);
    return jpeg ? jpeg : grab({"-ss", "0"}, scale);
}

Result<Bytes> Thumbnails::of(const Path& clip, int width)
{
    auto entry = entry_at(clip);
    if (!entry)
        return said("No picture of that.");
    // The time is in milliseconds and is cut to seconds: 5000 becomes 5.
    auto kept = folder_ / fmt::format("{}-{}-{}.jpg", clip_id(clip.string()), entry->modified / 1000, width);
    if (auto jpeg = read_file(kept))
        return *std::move(jpeg);

    // For a video the ready picture goes first, as it spares decoding. An image is its own best
    // source, and the other is only a fallback.
    std::vector files{clip};
    if (auto nearby = picture_nearby(clip))
        files.insert(is_video_file(entry->name) ? files.begin() : files.end(), *nearby);
    std::optional<Bytes> jpeg;
    // At most four calls run ffmpeg at once. Pictures already kept were returned above and never
    // wait here.
    makers_.acquire();
    for (const auto& file : files)
        if (!jpeg)
            jpeg = make_thumbnail(encoder_, file, width);
    makers_.release();
    if (!jpeg)
        return said("The system has no picture of that.");
    (void)replace_file(kept, *jpeg); // else it is made again next time
    return *std::move(jpeg);
}

}
