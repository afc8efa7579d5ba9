// A recording is a folder of pieces of two seconds each, numbered in their order. Times are unix
// milliseconds.
#pragma once

#include "base/clock.h"
#include "base/folder.h"

namespace pexlo {

inline constexpr const char* segment_pattern = "seg-%09d.ts";
inline constexpr std::uint32_t segment_seconds = 2;

using Segments = std::vector<FolderEntry>;

Segments list_segments(const Path& buffer); // the oldest first
void remove_segments_before(const Path& buffer, std::int64_t time);

// Those that hold the last seconds; the last two when the recording has stalled.
Segments recent_segments(Segments all, std::int64_t now, Seconds length);
// Those that hold the seconds before a time, and a little of what followed.
Segments segments_around(Segments all, std::int64_t end, Seconds length);

}
