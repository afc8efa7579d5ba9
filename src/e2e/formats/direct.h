// An envelope from one account to another, signed by the sender and readable by both: chat messages, channel
// keys, shared logins.
#pragma once

#include <span>

#include "e2e/formats/peer.h"

namespace pexlo {

// Why something stays shut, in the words that the page gets. A friend may genuinely have written for other
// keys of this account.
enum class OpenFailure { NoKeys, KeyChanged, NoChannelKey, Unopenable, ForOtherKeys };
SPELLINGS(OpenFailure, "setup", "changed", "keys", "unreadable", "unreadable")

template <class T>
using Opened = std::expected<T, OpenFailure>;

// At most 65,536 bytes; the envelope is 258 longer. An account may be its own recipient.
Result<Bytes> seal_direct_message(const OwnIdentity& sender, const UserId& recipient_id,
                                  std::string_view recipient_enc, std::string_view plaintext);
Result<Secret> open_direct_message(const OwnIdentity& reader, std::string_view sender_sign,
                                   std::string_view envelope);
// Whoever signed it: what it says has still to be proved.
Result<Secret> open_unproved_message(const OwnIdentity& reader, std::string_view envelope);
// With the first of the sender's signing keys that fits.
std::optional<Secret> open_direct_message_by_any(const OwnIdentity& reader,
                                                 std::span<const Bytes> sender_keys,
                                                 std::string_view envelope);

struct DirectParties {
    UserId sender, recipient;
};
// What an envelope claims, before any check. None when it is no such envelope.
std::optional<DirectParties> direct_message_parties(std::string_view envelope);

// A chat message's body: "e2e1." and the envelope.
bool is_direct_text(std::string_view body);
std::string encode_direct_text(std::string_view envelope);
std::optional<DirectParties> direct_text_parties(std::string_view text);
// `identity` and `peer` may be null.
Opened<MessagePayload> open_direct_text(const OwnIdentity* identity, bool mine, const PeerKeys* peer,
                                        std::string_view text);

}
