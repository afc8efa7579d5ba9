/*
 * Turns the secret that a site hands out into a TotpSpec, and a TotpSpec with a time into a code.
 * parse_totp_secret takes either an address, whose parameters pass one by one through
 * read_parameter into the spec, or a bare base32 key. One bad parameter refuses the whole text, so
 * totp_code can rely on the ranges checked here without checking again.
 */
#include "vault/totp.h"

#include <charconv>

#include <fmt/format.h>

#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

// As people copy it: in either case, in groups, with or without padding. Empty when it is none.
Secret base32_decode(std::string_view text)
{
    Bytes bytes;
    unsigned gathered = 0, bits = 0;
    for (char c : ascii_lower(text)) {
        if (c == ' ' || c == '-' || c == '=')
            continue;
        auto value = std::string_view("abcdefghijklmnopqrstuvwxyz234567").find(c);
        if (value == std::string_view::npos)
            return {};
        // Each letter brings five bits, and a byte leaves once eight are there: "ge" is 6 and 4,
        // gathered as 196 in ten bits, and 196 >> 2 is 49, the character "1". Fewer than eight
        // bits left at the end are dropped.
        gathered = gathered << 5 | static_cast<unsigned>(value);
        if ((bits += 5) >= 8)
            bytes += static_cast<char>(gathered >> (bits -= 8));
    }
    return Secret(std::move(bytes));
}

bool read_number(std::string_view text, unsigned lowest, unsigned highest, unsigned& number)
{
    // std::from_chars takes no plus sign. It also stops without failure at the first character
    // after the digits, hence the comparison of the end below, which refuses "6x".
    if (text.starts_with('+'))
        text.remove_prefix(1);
    auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    return failure == std::errc() && end == text.data() + text.size() && number >= lowest &&
           number <= highest;
}

bool read_parameter(std::string_view name, std::string_view value, TotpSpec& spec)
{
    if (name == "secret") {
        spec.key = base32_decode(value);
        return !spec.key.empty();
    }
    if (name == "algorithm") {
        using enum TotpSpec::Algorithm;
        auto hash = ascii_lower(value);
        spec.algorithm = hash == "sha256" ? Sha256 : hash == "sha512" ? Sha512 : Sha1;
        // An unknown name has also become Sha1 above, so Sha1 stands only if it was asked for by
        // name.
        return spec.algorithm != Sha1 || hash == "sha1";
    }
    if (name == "digits")
        return read_number(value, 6, 8, spec.digits);
    // The lower bound also keeps totp_code from dividing by zero.
    if (name == "period")
        return read_number(value, 10, 120, spec.period);
    return true;
}

}

std::optional<TotpSpec> parse_totp_secret(std::string_view text)
{
    text = trim(text);
    TotpSpec spec;
    if (auto query = text.find('?'); text.starts_with("otpauth://totp/") && query != text.npos) {
        for (auto parameter : split(text.substr(query + 1), '&')) {
            // Only the first equals sign divides, so padding after a key stays in the value.
            auto sign = parameter.find('=');
            if (sign == parameter.npos ||
                !read_parameter(ascii_lower(parameter.substr(0, sign)), parameter.substr(sign + 1), spec))
                return std::nullopt;
        }
    } else {
        spec.key = base32_decode(text);
    }
    if (spec.key.empty())
        return std::nullopt;
    return spec;
}

TotpCode totp_code(const TotpSpec& spec, std::uint64_t unix_seconds)
{
    // The number of whole periods as eight bytes, highest first: 59 seconds at a period of 30 give
    // seven zero bytes and a 1.
    Bytes counter;
    for (int shift = 56; shift >= 0; shift -= 8)
        counter += static_cast<char>(unix_seconds / spec.period >> shift);

    using enum TotpSpec::Algorithm;
    auto* hmac = spec.algorithm == Sha1     ? crypto::hmac_sha1
                 : spec.algorithm == Sha256 ? crypto::hmac_sha256
                                            : crypto::hmac_sha512;
    auto mac = hmac(spec.key.reveal(), counter);
    std::uint32_t value = 0;
    // The last byte's low four bits say where to read, at most 15, so the four bytes end within
    // even the 20 of SHA-1.
    for (unsigned char byte : std::string_view(mac).substr(mac.back() & 0x0f, 4))
        value = value << 8 | byte;

    auto decimal = fmt::format("{:010}", value & 0x7fff'ffff);
    // Ten padded digits hold any 31-bit value, and cutting from the left keeps leading zeros, as
    // in "07081804". On the first second of a period the whole period remains.
    return {decimal.substr(decimal.size() - spec.digits), spec.period - unix_seconds % spec.period};
}

}
