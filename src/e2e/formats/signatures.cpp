/*
 * Signs short texts with the account's signing key and unwraps them at the receiving end. Both
 * ends build the same bytes from the payload and a context that names purpose, place, kind, sender
 * and recipient, so a signature made for one occasion does not fit another. Calls and voice
 * channels share the same helpers and differ in the purpose word; a remote request is checked
 * against the account's own key.
 */
#include "e2e/formats/signatures.h"

#include <algorithm>

#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

struct Occasion {
    std::string_view purpose; // "call" or "voice"
    std::string_view place;   // the call or the channel
    std::string_view kind;

    // The sender comes first: signing puts its own id there and opening puts the peer's, so both
    // reach the same text. With ids shortened, an offer in call c1 from aa to bb gives
    // "call|c1|offer|aa|bb".
    std::string context(const UserId& from, const UserId& to) const
    {
        return joined(purpose, "|", place, "|", kind, "|", hex_lower(from), "|", hex_lower(to));
    }
};

Bytes signal_signed_bytes(std::string_view context, std::string_view payload)
{
    // The context's length goes in front to fix where the payload begins. Without it, "ab" with
    // "c" and "a" with "bc" would be signed as the same bytes.
    return joined("pexlo-signal-v1", big_endian(static_cast<std::uint32_t>(context.size())), context,
                  payload);
}

std::string sign_signal(const OwnIdentity& identity, const PeerKeys& to, const Occasion& occasion,
                        std::string_view payload)
{
    auto signature = identity.keys.signing_key.sign(
        signal_signed_bytes(occasion.context(identity.user_id, to.user_id), payload));
    return to_json(SignedText{.p = std::string(payload), .s = base64_encode(signature)});
}

bool verify_signal(std::string_view sign_key, std::string_view context, const SignedText& text)
{
    auto signature = decode_sig64(text.s);
    return signature && crypto::verify(sign_key, signal_signed_bytes(context, text.p), *signature);
}

std::optional<std::string> verify_signed_payload(const OwnIdentity* identity, const PeerKeys* from,
                                                 const Occasion& occasion, std::string_view text)
{
    auto wrapped = from_json<SignedText>(text);
    if (!wrapped) {
        if (from && from->pin.verified && !from->changed)
            return std::nullopt;
        return std::string(text);
    }
    if (identity && from) {
        auto keys = collect_record_keys(*from);
        // One matching key is enough. The published key is added just when the record lacks it, so
        // it is not tried twice.
        if (!std::ranges::count(keys, from->published.sign))
            keys.push_back(from->published.sign);
        auto context = occasion.context(from->user_id, identity->user_id);
        if (std::ranges::none_of(keys,
                                 [&](const Bytes& key) { return verify_signal(key, context, *wrapped); }))
            return std::nullopt;
    }
    return std::move(wrapped->p);
}

}

bool is_sealed_signal_kind(std::string_view kind)
{
    return kind == "offer" || kind == "answer";
}

std::string sign_call_signal(const OwnIdentity& identity, const PeerKeys& to, std::string_view call_id,
                             std::string_view kind, std::string_view payload)
{
    return sign_signal(identity, to, {"call", call_id, kind}, payload);
}

std::string sign_voice_signal(const OwnIdentity& identity, const PeerKeys& to, std::string_view channel,
                              std::string_view kind, std::string_view payload)
{
    return sign_signal(identity, to, {"voice", channel, kind}, payload);
}

std::optional<CallSignal> open_call_signal_payload(CallSignal signal, const OwnIdentity* identity,
                                                   const PeerKeys* from)
{
    if (!is_sealed_signal_kind(signal.kind))
        return signal;
    if (signal.payload)
        signal.payload =
            verify_signed_payload(identity, from, {"call", signal.callId, signal.kind}, *signal.payload);
    // Reached by a signal that came without a payload as well as by one whose check failed.
    if (!signal.payload)
        return std::nullopt;
    return signal;
}

std::optional<std::string> open_voice_signal(const OwnIdentity* identity, const PeerKeys* from,
                                             std::string_view channel, std::string_view kind,
                                             std::string_view text)
{
    return verify_signed_payload(identity, from, {"voice", channel, kind}, text);
}

std::optional<std::string> verify_remote_request(const OwnIdentity& identity, std::string_view text)
{
    auto wrapped = from_json<SignedText>(text);
    // This context has two parts where an Occasion has five, so a signed offer cannot stand in for
    // a request.
    if (!wrapped ||
        !verify_signal(identity.keys.published.sign, "remote|" + hex_lower(identity.user_id), *wrapped))
        return std::nullopt;
    return std::move(wrapped->p);
}

}
