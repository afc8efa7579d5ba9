/*
 * Talks to Discord in frames of JSON over a local socket. connect() looks for a socket that
 * answers the handshake; after that, requests go out through ask(), which reads until the matching
 * reply, a refusal or the deadline. Both ask() and is_alive() take their messages from
 * next_message(), which cuts whole frames out of received_ and keeps an unfinished one there for
 * the next call. Nothing here locks, so a client must be used by one thread at a time.
 */
#include "connection/discord_client.h"

#include "base/json_members.h"
#include "base/random.h"

namespace pexlo {

namespace {

constexpr Milliseconds patience = Seconds(3);
constexpr Milliseconds between_looks(100); // at the clock, which may have stopped
constexpr std::size_t header_size = 8, largest_payload = 65536, piece = 4096;

// A frame is its opcode, its payload's length and the payload. Numbers have four bytes, the lowest first.
void append_number(std::string& bytes, std::size_t number)
{
    // 300 becomes the bytes 44, 1, 0, 0.
    for (int shift = 0; shift < 32; shift += 8)
        bytes.push_back(static_cast<char>(number >> shift));
}

std::uint32_t number_at(std::string_view bytes, std::size_t position)
{
    std::uint32_t number = 0;
    // The cast to unsigned char comes first, or a byte above 127 would be widened as a negative
    // number and fill the higher bits. The caller makes sure that four bytes are there.
    for (std::size_t i = 0; i < 4; ++i)
        number |= std::uint32_t{static_cast<unsigned char>(bytes[position + i])} << 8 * i;
    return number;
}

}

std::optional<DiscordClient> DiscordClient::connect(Core& core, const std::string& application)
{
    // A socket that opens but does not get through the handshake is closed with its client, and
    // the next number is tried. One that stays silent costs the full patience.
    for (int number = 0; number < 10; ++number) {
        auto socket = core.system.sockets->connect("discord-ipc-" + std::to_string(number));
        if (!socket)
            continue;
        DiscordClient client(core, std::move(socket));
        if (client.ask(Handshake, {{"v", 1}, {"client_id", application}}, "evt", "READY") == Reply::Taken)
            return client;
    }
    return std::nullopt;
}

// The reply is recognised by its cmd, not by the nonce, which may therefore be empty when no
// random one can be had.
DiscordClient::Reply DiscordClient::set_activity(const json& activity)
{
    return ask(Message,
               {{"cmd", "SET_ACTIVITY"},
                {"args", {{"pid", core_->system.processes->own()}, {"activity", activity}}},
                {"nonce", random_uuid().value_or("")}},
               "cmd", "SET_ACTIVITY");
}

bool DiscordClient::is_alive()
{
    // One that never stops sending is heard on the next time.
    for (std::size_t read = 0; read <= largest_payload; read += piece) {
        auto message = next_message();
        while (message && !message->is_null())
            message = next_message();
        auto bytes = message ? socket_->read(piece, Milliseconds(0)) : std::nullopt;
        // An empty read means that nothing is waiting and the connection stands; none means that
        // it has ended or that next_message() gave up.
        if (!bytes || bytes->empty())
            return bytes.has_value();
        received_ += *bytes;
    }
    return true;
}

bool DiscordClient::send(Opcode opcode, std::string_view payload)
{
    std::string frame;
    append_number(frame, opcode);
    append_number(frame, payload.size());
    return socket_->write(frame.append(payload), patience);
}

DiscordClient::Reply DiscordClient::ask(Opcode opcode, const json& message, std::string_view key,
                                        std::string_view value)
{
    auto& clock = *core_->clock;
    // Taken before the sending, so the time spent writing counts towards the wait for the reply.
    auto deadline = clock.uptime() + patience;
    if (!send(opcode, write_json(message)))
        return Reply::Lost;
    while (auto reply = next_message()) {
        // Must be looked at before the key: a refusal can carry the same cmd as a success.
        if (text_member(*reply, "evt") == "ERROR")
            return Reply::Refused;
        if (text_member(*reply, key) == value)
            return Reply::Taken;
        // Some other message. The buffer may already hold the reply behind it, so it is searched
        // again before the socket is read.
        if (!reply->is_null())
            continue;
        auto bytes = socket_->read(piece, between_looks);
        if (!bytes || clock.stopping() || clock.uptime() >= deadline)
            break;
        received_ += *bytes;
    }
    return Reply::Lost;
}

std::optional<json> DiscordClient::next_message()
{
    while (received_.size() >= header_size) {
        auto opcode = number_at(received_, 0), size = number_at(received_, 4);
        // Checked before the payload is there, so a huge announced length is turned down at once
        // instead of being collected.
        if (size > largest_payload || opcode == Close)
            return std::nullopt;
        // The rest has not come yet. The bytes stay until a later read completes the frame.
        if (received_.size() < header_size + size)
            break;
        auto payload = received_.substr(header_size, size);
        received_.erase(0, header_size + size);
        if (opcode == Ping && !send(Pong, payload))
            return std::nullopt;
        // Payloads that are no JSON object, and frames of other kinds, are dropped here, and the
        // loop goes on to the next frame.
        if (auto message = read_json(payload); opcode == Message && message.is_object())
            return message;
    }
    return json();
}

}
