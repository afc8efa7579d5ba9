// A game's connection as messages: each comes behind its length, four bytes with the lowest first.
#pragma once

#include "platform/local_sockets.h"

namespace pexlo {

class Frames {
public:
    explicit Frames(LocalConnection& connection) : connection_(connection) {}

    // Waits for the next one. None when the game has left, announces too much, or stops in the middle.
    std::optional<std::string> read();
    // False when the game has left, or no longer reads.
    [[nodiscard]] bool write(std::string_view message);

private:
    bool await_bytes(std::size_t count);

    LocalConnection& connection_;
    std::string unread_;
};

}
