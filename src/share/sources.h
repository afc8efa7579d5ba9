// What can be shared: every monitor and every window.
#pragma once

#include "core/core.h"
#include "platform/screens.h"
#include "records/share.h"

namespace pexlo {

struct ThumbnailOptions {
    PixelSize limits{384, 216};
    int quality = 74;
    bool with_icons = true;
};

// Monitors first. Without pictures, and quick.
std::vector<ShareSource> enumerate_share_targets(Core& core);
// With thumbnails; may wait half a second for covered windows.
std::vector<ShareSource> collect_share_sources(Core& core, ThumbnailOptions options = {});
// A JPEG as a data URL; none of what is minimized or gone.
std::optional<std::string> share_thumbnail(Core& core, CaptureSource source, ThumbnailOptions options);

struct ShareTarget {
    CaptureSource source;
    ScreenArea area;
    std::optional<ProcessId> process; // of a window
};
// By a source's id; fails with a sentence when it is not listed now.
Result<ShareTarget> find_share_target(Core& core, std::string_view id);

}
