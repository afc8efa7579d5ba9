// The bounds of the recorder's settings, and what they mean for a recording.
#pragma once

#include "base/result.h"
#include "pixels/pixels.h"
#include "records/clips.h"

namespace pexlo {

RecorderSettings within_bounds(RecorderSettings settings);
// Within bounds, and the keys as they are written everywhere; or why the keys will not do.
Result<RecorderSettings> checked_settings(RecorderSettings settings);

// Whether a recording that runs with the one may go on with the other.
bool records_alike(const RecorderSettings& a, const RecorderSettings& b);

PixelSize recorded_size(PixelSize monitor, const RecorderSettings& settings);
std::uint32_t recorded_kbps(PixelSize size, const RecorderSettings& settings);

}
