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
};

class Processes {
public:
    virtual ~Processes() = default;

    virtual std::vector<ProcessEntry> list() = 0; // this user's
    // The whole path of a process's program.
    virtual std::optional<PcPath> image_path(ProcessId process) = 0;
    virtual std::optional<ProcessId> parent(ProcessId process) = 0;
    // The program that `start` was asked for, of all that came of it: it may have turned into another one, or
    // started one and ended.
    virtual std::optional<PcPath> started_as(ProcessId process) = 0;
    // Whether the windows of a process lie inside those of another one.
    virtual bool shows(ProcessId host, ProcessId process) = 0;
    virtual ProcessId own() const = 0;
    // Whether a program is one of the system's own, which nobody would pick as a game.
    virtual bool is_system_program(std::string_view path) const = 0;
    // What the desktop's menu offers a program for. Browsers, editors and meetings open addresses and files;
    // in a terminal anything may run.
    enum class Offered { No, AsEmulator, ToOpenThings };
    virtual Offered offered(std::string_view path) = 0;

    // Starts a program in a folder, its own one where none is given; it outlives Pexlo. Fails with the word
    // "missing" when there is no such program, "failed" when the system did not start it.
    virtual Result<> start(std::string_view program, const std::vector<std::string>& arguments,
                           std::string_view folder = {}) = 0;
    virtual void ask_to_end(ProcessId process) = 0; // it may first save what it has, or stay
    virtual void end(ProcessId process) = 0;        // at once, without asking it
};

}
