// The fields that the formats are put together from.
#pragma once

#include "base/text.h"
#include "e2e/formats/identity.h"

namespace pexlo {

constexpr std::size_t user_id_size = 16;
constexpr std::size_t longest_plaintext = 65536; // of one envelope

// Puts nothing between the pieces, so callers need fixed sizes, lengths or separators of their
// own. Bytes keep their zeros, but a plain literal ends at its first zero byte.
template <class... Pieces>
Bytes joined(const Pieces&... pieces)
{
    Bytes bytes;
    bytes.reserve((std::string_view(pieces).size() + ...));
    (bytes.append(std::string_view(pieces)), ...);
    return bytes;
}

inline Bytes big_endian(std::uint32_t number)
{
    return {static_cast<char>(number >> 24), static_cast<char>(number >> 16), static_cast<char>(number >> 8),
            static_cast<char>(number)};
}

// Of up to eight bytes.
inline std::uint64_t from_big_endian(std::string_view bytes)
{
    std::uint64_t number = 0;
    // The unsigned type matters: a byte of 0x80 or more read as a signed char would set all the
    // higher bits.
    for (unsigned char byte : bytes)
        number = number << 8 | byte;
    return number;
}

// Near the end it reads the fewer bytes that are left, and an offset beyond the end throws, so
// callers check the size first.
inline std::uint32_t number_at(std::string_view bytes, std::size_t offset)
{
    return static_cast<std::uint32_t>(from_big_endian(bytes.substr(offset, 4)));
}

// Base64 of exactly so many bytes.
inline std::optional<Bytes> decode_exactly(std::string_view text, std::size_t size)
{
    auto bytes = base64_decode(text);
    // Text that decodes to another length is treated like text that does not decode.
    if (bytes && bytes->size() != size)
        bytes.reset();
    return bytes;
}

inline std::optional<Bytes> decode_key32(std::string_view text)
{
    return decode_exactly(text, crypto::key_size);
}

inline std::optional<Bytes> decode_sig64(std::string_view text)
{
    return decode_exactly(text, crypto::signature_size);
}

inline Result<Secret> draw(std::size_t count)
{
    auto bytes = crypto::random_secret(count);
    if (!bytes)
        return seal_error(SealError::Random);
    return bytes;
}

}
