/*
 * Cuts a stream of bytes into messages and wraps outgoing ones the same way. Bytes gather in a
 * buffer until a frame is whole, and what came beyond it stays for the next read.
 */
#include "sdk/frames.h"

namespace pexlo {

namespace {

constexpr std::size_t length_bytes = 4, longest_frame = 65'536;
constexpr Milliseconds patience = Seconds(5); // within a frame; between two a game may be silent for ever

}

std::optional<std::string> Frames::read()
{
    if (!await_bytes(length_bytes))
        return std::nullopt;
    std::size_t length = 0;
    // The bytes 44, 1, 0, 0 give 44 + 1 * 256 = 300.
    for (std::size_t place = 0; place < length_bytes; ++place)
        length |= std::size_t{static_cast<unsigned char>(unread_[place])} << (8 * place);
    // The limit is checked before the body is awaited, so a huge announced length is never waited
    // for.
    if (length > longest_frame || !await_bytes(length_bytes + length))
        return std::nullopt;
    auto message = unread_.substr(length_bytes, length);
    unread_.erase(0, length_bytes + length);
    return message;
}

bool Frames::write(std::string_view message)
{
    std::string frame;
    for (std::size_t place = 0; place < length_bytes; ++place)
        frame += static_cast<char>(message.size() >> (8 * place));
    return message.size() <= longest_frame && connection_.write(frame.append(message), patience);
}

bool Frames::await_bytes(std::size_t count)
{
    while (unread_.size() < count) {
        // The patience starts anew with each read.
        auto more = connection_.read(longest_frame, unread_.empty() ? std::nullopt : std::optional(patience));
        if (!more || more->empty())
            return false;
        unread_ += *more;
    }
    return true;
}

}
