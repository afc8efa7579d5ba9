// Programs that work for Pexlo, and end when it ends, also when it crashes.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/files.h"
#include "platform/processes.h"

namespace pexlo {

class VideoTools;

struct ChildCommand {
    Path program;
    std::vector<std::string> arguments;
    Path folder;               // to run in; Pexlo's own when empty
    bool takes_input = false;  // else its input is empty
    bool gives_output = false; // else its output is thrown away; its errors can always be read
};

// Each stream may have a thread of its own. When this goes, the program is ended.
class Child {
public:
    enum class Stream { Output, Errors };

    virtual ~Child() = default;

    virtual ProcessId id() const = 0;

    // Waits for the next bytes; none come once the program has closed the stream or ended. A program whose
    // stream nobody reads stands still when that has filled up.
    virtual std::string read(Stream stream) = 0;
    // Waits until the program has taken all of it; false when it takes nothing any more.
    virtual bool write(std::string_view bytes) = 0;
    virtual void close_input() = 0;

    // Its exit code, or none when it still runs after that time. Ended by a signal: 128 and its number.
    virtual std::optional<int> wait(Milliseconds time) = 0;
    virtual void end() = 0; // at once, without asking it
};

class Children {
public:
    virtual ~Children() = default;

    // It runs below normal priority, so that a game comes first. Fails with the word "failed".
    virtual Result<std::unique_ptr<Child>> start(const ChildCommand& command) = 0;

    // Where the system has a program of this name.
    virtual std::optional<Path> find(std::string_view name) const = 0;

    virtual const VideoTools& video_tools() const = 0;
};

}
