// Discord's program on this PC, spoken to through its socket.
#pragma once

#include "base/json.h"
#include "core/core.h"
#include "platform/local_sockets.h"

namespace pexlo {

// Whatever goes wrong ends the connection, and nothing else.
class DiscordClient {
public:
    // The first of Discord's sockets that says it is ready; none when Discord is not running.
    static std::optional<DiscordClient> connect(Core& core, const std::string& application);

    enum class Reply { Taken, Refused, Lost };
    Reply set_activity(const json& activity); // null clears it

    // Answers what has come meanwhile, without waiting. False when the connection is lost.
    bool is_alive();

private:
    enum Opcode : std::uint32_t { Handshake, Message, Close, Ping, Pong };

    DiscordClient(Core& core, std::unique_ptr<LocalConnection> socket)
        : core_(&core), socket_(std::move(socket))
    {}

    bool send(Opcode opcode, std::string_view payload);
    // Taken once a message comes whose `key` is `value`.
    Reply ask(Opcode opcode, const json& message, std::string_view key, std::string_view value);
    // Answers pings, and gives the next message that is whole: null when there is none yet, none when the
    // connection is lost.
    std::optional<json> next_message();

    Core* core_;
    std::unique_ptr<LocalConnection> socket_;
    std::string received_;
};

}
