#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/hold.h"
#include "platform/processes.h"

namespace pexlo {

struct FrontWindow {
    // In the screen's own pixels.
    struct Area {
        int x = 0, y = 0, width = 0, height = 0;
        bool operator==(const Area&) const = default;
    };

    std::uint64_t id = 0; // the system's number for it
    std::optional<ProcessId> process;
    Area area;
};

// Windows of other programs, and the person in front of them.
class Desktop {
public:
    virtual ~Desktop() = default;

    virtual std::optional<ProcessId> foreground_process() = 0;
    virtual std::optional<FrontWindow> front_window() = 0;
    virtual void bring_to_front(std::uint64_t window) = 0; // with the keyboard; nothing when it is gone
    // Whether keys, or a click where the pointer is, now reach this window or another of its program's.
    enum class Aim { Keys, Click };
    virtual bool reaches(Aim aim, std::uint64_t window) = 0;
    // `changed` is called on a thread of the watch's own whenever another window may be in front.
    virtual Hold watch_front(std::function<void()> changed) = 0;
    virtual std::uint32_t idle_seconds() = 0; // since the last key or mouse input; 0 when unknown
    // How many visible windows the processes own; each is asked to close when `close` is set.
    virtual std::size_t windows_of(std::span<const ProcessId> processes, bool close) = 0;
    // True while something runs in full screen, in front of which a notification would disturb.
    virtual bool full_screen() = 0;
    // True while the screen is locked: whoever passes by reads what lies above that.
    virtual bool locked() = 0;
};

}
