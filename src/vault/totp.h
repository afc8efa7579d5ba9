// Two-factor codes by the time of day (RFC 6238).
#pragma once

#include <optional>

#include "records/vault.h"

namespace pexlo {

struct TotpSpec {
    enum class Algorithm { Sha1, Sha256, Sha512 };

    Secret key;
    unsigned digits = 6, period = 30; // seconds
    Algorithm algorithm = Algorithm::Sha1;
};

// As sites hand it out: a key in base32, or an "otpauth://totp/" address.
std::optional<TotpSpec> parse_totp_secret(std::string_view text);

TotpCode totp_code(const TotpSpec& spec, std::uint64_t unix_seconds);

}
