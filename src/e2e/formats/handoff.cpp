/*
 * Carries an account's secrets from one device to another under a key that each works out for
 * itself. seal_handoff and open_handoff reach the same key through meeting_key, each from its own
 * private key and the other's public one. The key, the digits and the proof all take in
 * transcript, so both devices must fill in Meeting alike.
 */
#include "e2e/formats/handoff.h"

#include <fmt/format.h>

#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

Bytes transcript(const Meeting& meeting)
{
    return joined(meeting.link_id, meeting.newcomer, meeting.holder);
}

Result<Secret> meeting_key(const Meeting& meeting, const Secret& own, std::string_view other)
{
    auto shared = crypto::x25519(own, other);
    if (!shared)
        return link_error(LinkError::Unknown);
    // The scanned secret goes in beside the shared one, so a device that holds another reaches a
    // different key.
    return crypto::hkdf(transcript(meeting),
                        Secret(joined(shared->reveal(), meeting.scanned.reveal())).reveal(), "pexlo-link-v1");
}

}

std::unexpected<Error> link_error(LinkError kind)
{
    return said(spelling(kind));
}

std::string meeting_digits(const Meeting& meeting)
{
    // Zeros in front are kept: a remainder of 42 shows as 000042.
    return fmt::format("{:06}",
                       number_at(sha256(joined("pexlo-link-code-v1", transcript(meeting))), 0) % 1'000'000);
}

bool proves_scan(const Meeting& meeting, std::string_view proof)
{
    auto right =
        crypto::hmac_sha256(meeting.scanned.reveal(), joined("pexlo-link-proof-v1", transcript(meeting)));
    return equal_in_constant_time(base64_encode(right), proof);
}

Result<std::string> seal_handoff(const Meeting& meeting, const Secret& holder_secret,
                                 const OwnIdentity& identity)
{
    auto key = TRY(meeting_key(meeting, holder_secret, meeting.newcomer));
    auto secret = identity_secret_bytes(identity.keys, identity.user_id);
    return base64_encode(TRY(crypto::seal(key, meeting.link_id, secret.reveal())));
}

Result<OwnIdentity> open_handoff(const Meeting& meeting, const Secret& newcomer_secret,
                                 std::string_view handoff)
{
    auto key = meeting_key(meeting, newcomer_secret, meeting.holder);
    // The Unknown of meeting_key is replaced here, so a failed key, a failed opening and a secret
    // of the wrong length all come back as Content.
    if (!key)
        return link_error(LinkError::Content);
    auto secret = crypto::open_secret(*key, meeting.link_id, base64_decode(handoff).value_or(""));
    auto identity = secret ? identity_from_secret(secret->reveal()) : std::nullopt;
    if (!identity)
        return link_error(LinkError::Content);
    return *std::move(identity);
}

}
