// Messages to one page, in order. Sending to a page that is gone is no error. For any thread.
#pragma once

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/guarded.h"

namespace pexlo {

class Channel {
public:
    virtual ~Channel() = default;

    void send_text(std::string_view json) { send(std::string(json), false); }
    void send_bytes(std::string bytes) { send(std::move(bytes), true); }
    // For what grows old: while the page has not taken all that was sent, these bytes wait in place of those
    // that waited before.
    void send_newest(std::string bytes);

    std::size_t untaken() const { return flow_.lock()->untaken; }
    bool closed() const { return flow_.lock()->closed; } // its page is gone, or has loaded anew

    // What the shell hears of the page.
    void page_took_one();
    void close() { flow_.set({.closed = true}); }

private:
    virtual void deliver(std::string message, bool bytes) = 0;
    void send(std::string message, bool bytes);

    struct Flow {
        std::size_t untaken = 0;
        std::optional<std::string> newest;
        bool closed = false;
    };
    mutable Guarded<Flow> flow_;
};

}
