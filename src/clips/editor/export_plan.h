// From what the editor asks for to ffmpeg's arguments.
#pragma once

#include "clips/encoder/encoder.h"
#include "pixels/pixels.h"

namespace pexlo {

// Fitted to the clip, or why it does not fit.
Result<ExportRequest> checked_request(ExportRequest request, const ClipProbe& probe);
std::vector<TrackMix> heard_tracks(const ExportRequest& request, const ClipProbe& probe);
// How many seconds of the part each written track holds at least.
double least_length(const ExportRequest& request, const ClipProbe& probe);

struct ExportPass {
    std::optional<PixelSize> scale; // none: as it is after cropping
    std::uint32_t video_kbps = 0, fps = 0, audio_kbps = 0;

    bool operator==(const ExportPass&) const = default;
};

std::uint32_t usual_fps(const ClipProbe& probe); // 24 to 60
ExportPass pass_for_saving(const ClipProbe& probe);
// The largest picture that still looks well within that many bytes.
ExportPass pass_for_size(const ExportRequest& request, const ClipProbe& probe, std::uint64_t bytes);

// The last filters before an H.264 encoder, which takes no odd size.
std::string fit_for_encoder(PixelSize size, EncoderKind kind);

// All but the output file.
Arguments export_arguments(const Encoder& encoder, EncoderKind kind, const Path& clip, const ClipProbe& probe,
                           const ExportRequest& request, const ExportPass& pass);

}
