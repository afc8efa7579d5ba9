// A browser that draws with the graphics card cannot be captured. For a share its hardware acceleration is
// switched off in its own settings file; afterwards it gets its old value back. A marker remembers what is to
// be put back.
//
// Everything here blocks for up to half a minute, and runs while `ShareWatcher::changing_browsers` is held.
#pragma once

#include <optional>

#include "core/core.h"
#include "platform/browser.h"
#include "records/share.h"

namespace pexlo {

const Browser* find_browser(const Core& core, std::string_view id);
const Browser* find_browser_by_program(const Core& core, std::string_view file_name);

// Closes the browser, changes its setting and starts it again where it ran. None when it was off already.
Result<std::optional<BrowserMarker>> turn_off_acceleration(Core& core, const Browser& browser);
// Puts the old value back once the browser does not run: another restart would lose what was typed since.
// True when nothing is left to do.
bool restore_if_closed(Core& core, const BrowserMarker& marker);

}
