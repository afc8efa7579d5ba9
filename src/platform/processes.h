#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/pc_path.h"

namespace pexlo {

using ProcessId = std::uint32_t;

struct ProcessEntry {
    std::string name; // the program's file name, lower-cased; empty when unknown
    ProcessId pid;
    ProcessId parent = 0;
};

class Processes {
public:
    virtual ~Processes() = default;

    virtual std::vector<ProcessEntry> list() = 0;
    // The whole path of a process's program.
    virtual std::optional<PcPath> image_path(ProcessId process) = 0;
    virtual ProcessId own() const = 0;

    // Starts a program in its own folder; it outlives Pexlo.
    virtual Result<> start(std::string_view program, const std::vector<std::string>& arguments) = 0;
    virtual void end(ProcessId process) = 0;
    virtual void set_priority(ProcessId process, bool above_normal) = 0;
};

}
