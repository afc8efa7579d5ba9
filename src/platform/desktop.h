#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/processes.h"

namespace pexlo {

// Windows of other programs, and the person in front of them.
class Desktop {
public:
    virtual ~Desktop() = default;

    virtual std::optional<ProcessId> foreground_process() = 0;
    virtual std::uint32_t idle_seconds() = 0; // since the last key or mouse input; 0 when unknown
    // How many visible windows the processes own; each is asked to close when `close` is set.
    virtual std::size_t windows_of(std::span<const ProcessId> processes, bool close) = 0;
    // True while something runs in full screen, in front of which a notification would disturb.
    virtual bool full_screen() = 0;
};

}
