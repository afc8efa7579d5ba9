// Monitors, the windows on them, and their pictures. A desktop that lets no program see them has none.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "pixels/pixels.h"
#include "platform/processes.h"

namespace pexlo {

// In the screen's own pixels.
struct ScreenArea {
    std::int32_t x = 0, y = 0;
    PixelSize size;

    bool contains(std::int32_t at_x, std::int32_t at_y) const
    {
        return at_x >= x && at_y >= y && at_x - x < std::int64_t{size.width} &&
               at_y - y < std::int64_t{size.height};
    }
    bool operator==(const ScreenArea&) const = default;
};

struct ScreenMonitor {
    std::uint64_t handle = 0;
    std::string name; // "DP-1"
    ScreenArea area;
    bool primary = false; // exactly one is
};

struct ScreenWindow {
    std::uint64_t handle = 0;
    std::string title;
    std::optional<ProcessId> process;
    ScreenArea area; // without the frame that the desktop puts around it
    bool minimized = false;
    std::string window_class; // what kind of window its program calls it
};

struct CaptureSource {
    enum class Kind { Monitor, Window };
    Kind kind = Kind::Monitor;
    std::uint64_t handle = 0;

    bool operator==(const CaptureSource&) const = default;
};

// The pictures of one source, with the pointer. Those of a window never hold what covers it. For one thread
// at a time.
class Capture {
public:
    virtual ~Capture() = default;

    // The source as it looks now, whatever size it has now; valid until the next call. None while nothing has
    // changed since the last one, or while a window is minimized. Fails when the source is gone.
    virtual Result<std::optional<PixelView>> next() = 0;
    // A monitor's capture moves to the monitor of each click from now on; a window's ignores it.
    virtual void follow_clicks(bool on) = 0;
};

class Screens {
public:
    virtual ~Screens() = default;

    virtual std::vector<ScreenMonitor> monitors() = 0;
    virtual std::vector<ScreenWindow> windows() = 0;
    // The one of its icons that suits this size best, at most that large.
    virtual std::optional<Pixels> window_icon(std::uint64_t window, std::uint32_t size) = 0;

    // One opaque picture without the pointer, fitted into the limits; none of what is minimized or gone. May
    // wait half a second for a covered window to draw itself.
    virtual std::optional<Pixels> picture(CaptureSource source, PixelSize limits) = 0;
    virtual Result<std::unique_ptr<Capture>> capture(CaptureSource source) = 0;
};

}
