// The text of a code that links two devices of one person: a phone scans it and finds the device that shows
// it.
//
// It is the service's address, "/l#" and a base64url payload of 82 bytes: 1 (the version), the role, the
// link's id (16), the public key (32), the secret (32). What stands after "#" never reaches the service, so
// whoever answers with the secret stood before the screen.
#pragma once

#include "base/clock.h"
#include "base/result.h"
#include "base/secret.h"

namespace pexlo {

enum class LinkRole : unsigned char { GivesKeys = 0, WantsKeys = 1 }; // what the showing device does

// What the showing device makes for one link, and keeps for as long as it is open.
struct LinkKeys {
    Bytes public_key; // X25519, 32 bytes
    Secret private_key, secret;
};

Result<LinkKeys> make_link_keys();

// `id` is the link's UUID, as the service gave it; another text is rejected(502).
Result<std::string> link_code_text(std::string_view service, LinkRole role, std::string_view id,
                                   const LinkKeys& keys);

constexpr Seconds usual_life_of_code = Minutes(10);

// Both in unix seconds. The clock of a PC with two systems is often hours off, and the code would be over
// before it is shown: then it counts as one of the usual kind, and the service says when it no longer knows
// it.
Seconds life_of_code(std::int64_t expires_at, std::int64_t now);

}
