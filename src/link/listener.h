// The websocket port that faces the network. Whoever connects may say one small thing and hears nothing
// until they are admitted; what strangers send costs a fixed amount of memory and of time.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/result.h"

namespace pexlo {

using CallerId = std::uint64_t;

// Called on the listener's thread; each returns at once.
struct ListenerEvents {
    std::function<void(CallerId, std::string)> knocked; // the first message: admit() or hang_up() follows
    std::function<void(CallerId, std::string)> spoke;   // once admitted
    std::function<void(CallerId)> left;
};

// For any thread. What is asked for a caller who has left does nothing.
class Listener {
public:
    virtual ~Listener() = default;

    virtual std::uint16_t port() const = 0;
    virtual std::optional<std::string> only_address() const = 0; // none: it listens at all of them

    virtual void admit(CallerId caller) = 0; // one who has left meanwhile is reported as `left` again
    virtual void send(CallerId caller, std::string text) = 0; // hangs up on one who leaves a megabyte unread
    virtual void hang_up(CallerId caller) = 0;
    // Closes the port and every connection. Not from its own thread.
    virtual void close() = 0;
};

// "0.0.0.0:47770"; port 0 is a free one. Fails with a sentence.
Result<std::shared_ptr<Listener>> open_listener(const std::string& address, ListenerEvents events);

}
