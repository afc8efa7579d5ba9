// Sharing a monitor or a window in a call.
#pragma once

#include "base/event.h"

namespace pexlo {

struct ShareSource {
    std::string id, kind, title, app;
    std::optional<std::string> browser, icon, thumb;
    std::int32_t width = 0, height = 0;
    bool primary = false;
    RECORD(ShareSource, id, kind, title, app, browser, icon, thumb, width, height, primary)
};

struct ShareStarted {
    bool sound = false, raw = false, encoded = false;
    RECORD(ShareStarted, sound, raw, encoded)
};

struct BrowserShare {
    std::string id, title;
    bool restarted = false;
    RECORD(BrowserShare, id, title, restarted)
};

// A browser whose hardware acceleration was switched off so that its window can be shared.
struct BrowserMarker {
    std::string browser;
    std::string state; // the settings file that was changed
    bool was = false;
    RECORD_CITED(BrowserMarker, "Marker", browser, state, was)
};

namespace events {
inline constexpr Event<> share_ended{"share:ended"};
}

}
