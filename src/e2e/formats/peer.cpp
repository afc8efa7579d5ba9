/*
 * Keeps track of the keys accepted for another person and reckons the number that two people
 * compare. A PeerPin holds keys as base64 text: it is decoded for use, compared with an identity
 * as text, and rebuilt when a new identity is accepted, with the replaced keys moved into its
 * history.
 */
#include "e2e/formats/peer.h"

#include <fmt/format.h>

#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

constexpr std::size_t most_previous_keys = 8;
constexpr int fingerprint_rounds = 2000; // makes the search for keys with the same number dearer

Bytes safety_fingerprint(const VerifiedIdentity& party)
{
    const auto& keys = party.keys;
    auto digest = crypto::sha512(
        joined("pexlo-e2e-safety-v1", party.user_id, keys.sign, keys.enc, big_endian(keys.generation)));
    // The signing key stays behind the digest: each round overwrites the digest alone, so the key
    // is hashed anew every time.
    auto input = joined(digest, keys.sign);
    for (int round = 0; round < fingerprint_rounds; ++round)
        input.replace(0, digest.size(), crypto::sha512(input));
    return input.substr(0, 30);
}

}

std::optional<IdentityPublic> decode_key_pair(const PeerKeys& peer)
{
    auto enc = decode_key32(peer.pin.enc), sign = decode_key32(peer.pin.sign);
    if (!enc || !sign)
        return std::nullopt;
    return IdentityPublic{*std::move(enc), *std::move(sign), peer.pin.generation};
}

std::vector<Bytes> collect_record_keys(const PeerKeys& peer)
{
    std::vector<Bytes> keys;
    if (auto accepted = decode_key_pair(peer))
        keys.push_back(std::move(accepted->sign));
    // Old keys that do not decode are skipped, so places in the result need not match those in the
    // history.
    for (const auto& old : peer.pin.previous)
        if (auto key = decode_key32(old.sign))
            keys.push_back(*std::move(key));
    return keys;
}

PeerPin pin_entry_for(const IdentityPublic& identity)
{
    return {.enc = base64_encode(identity.enc),
            .sign = base64_encode(identity.sign),
            .generation = identity.generation};
}

bool pin_holds(const PeerPin& pin, const IdentityPublic& identity)
{
    return pin.enc == base64_encode(identity.enc) && pin.sign == base64_encode(identity.sign);
}

PeerPin accept_new_identity(PeerPin pin, const IdentityPublic& identity)
{
    auto accepted = pin_entry_for(identity);
    accepted.previous = std::move(pin.previous);
    accepted.previous.insert(accepted.previous.begin(), {pin.enc, pin.sign, pin.generation});
    // The newest comes first, so the cut takes the oldest: a ninth entry is dropped.
    if (accepted.previous.size() > most_previous_keys)
        accepted.previous.resize(most_previous_keys);
    return accepted;
}

std::string safety_number(const VerifiedIdentity& one, const VerifiedIdentity& other)
{
    auto first = safety_fingerprint(one), second = safety_fingerprint(other);
    // Sorting the halves gives the same number whichever party is named first.
    auto both = first < second ? first + second : second + first;
    std::string number;
    // Twice 30 bytes make twelve groups of five. A group worth 100005 shows as 00005.
    for (std::size_t at = 0; at < both.size(); at += 5)
        number += fmt::format("{}{:05}", at ? " " : "", from_big_endian(both.substr(at, 5)) % 100'000);
    return number;
}

}
