// Reading what ffmpeg and ffprobe say.
#pragma once

#include "base/result.h"
#include "records/clips.h"

namespace pexlo {

inline constexpr std::string_view disk_is_full = "The disk is full.";

// Only the last few thousand bytes are kept.
void append_to_log(std::string& log, std::string_view bytes);
// Why it failed, for a person: its last lines.
std::string ffmpeg_complaint(std::string_view log, std::size_t lines);

// When the first picture of a filmed screen was taken, in unix milliseconds. The screen is the last input.
std::optional<std::int64_t> first_picture_time(std::string_view log);

std::optional<double> parse_progress_line(std::string_view line); // seconds of output
Result<ClipProbe> parse_clip_probe(std::string_view report);

}
