// Talking to other programs of the same user on this PC. A socket is known by a name ("pexlo-sdk") and lies
// in Folders::runtime(). Another user's programs are neither let in nor spoken to.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/result.h"
#include "platform/processes.h"

namespace pexlo {

// One thread may read while another writes.
class LocalConnection {
public:
    virtual ~LocalConnection() = default;

    // What has come, `most` bytes at most. Waits for the first byte, without a patience for as long as it
    // takes, and is empty when none came in time. None when the connection has ended.
    virtual std::optional<std::string> read(std::size_t most, std::optional<Milliseconds> patience) = 0;
    // False when the connection has ended, or the other program did not take everything in time.
    [[nodiscard]] virtual bool write(std::string_view bytes, Milliseconds patience) = 0;

    // Whether the other program has left, also while something that it sent is still unread.
    virtual bool has_ended() = 0;
    virtual ProcessId peer() const = 0;

    // From any thread: ends the connection and whatever waits on it.
    virtual void close() = 0;
};

// Its name is free again when it goes.
class LocalListener {
public:
    virtual ~LocalListener() = default;

    // Waits for the next program. Null once it is closed.
    virtual std::unique_ptr<LocalConnection> accept() = 0;
    // From any thread.
    virtual void close() = 0;
};

class LocalSockets {
public:
    virtual ~LocalSockets() = default;

    // Null when nobody answers there. Never waits.
    virtual std::unique_ptr<LocalConnection> connect(std::string_view name) = 0;
    // Takes the place of a socket on which nobody answers. word("taken") when somebody does.
    virtual Result<std::unique_ptr<LocalListener>> listen(std::string_view name) = 0;
};

}
