// Pictures from the X server: XShm for the pixels, XDamage for "changed", XComposite for a window alone.
#pragma once

#include "platform/linux/x_server.h"
#include "platform/screens.h"

namespace pexlo {

std::vector<ScreenMonitor> monitors_of(const XServer& server);
std::optional<ScreenArea> area_of(const XServer& server, xcb_window_t window);
bool is_minimized(const XServer& server, xcb_window_t window);

enum class Pointer { Drawn, Hidden };
// With a connection of its own: when that ends, the server forgets all that was made for it.
Result<std::unique_ptr<Capture>> start_capture(CaptureSource source, Pointer pointer);

}
