#pragma once

#include "base/record.h"

namespace pexlo {

struct ShareStarted {
    bool sound = false, raw = false, encoded = false;
    RECORD(ShareStarted, sound, raw, encoded)
};

struct BrowserShare {
    std::string id, title;
    bool restarted = false;
    RECORD(BrowserShare, id, title, restarted)
};

struct ShareSource {
    std::string id, kind, title, app;
    std::optional<std::string> browser, icon, thumb;
    std::int32_t width = 0, height = 0;
    bool primary = false;
    RECORD(ShareSource, id, kind, title, app, browser, icon, thumb, width, height, primary)
};

struct BrowserMarker {
    std::string browser, state;
    bool was = false;
    RECORD_CITED(BrowserMarker, "Marker", browser, state, was)
};
}
